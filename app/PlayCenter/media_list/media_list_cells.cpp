/*
 * Draws one row of the list, either as a strip of episode buttons or as a single video with
 * picture, title and a short line below. A MediaListCellView needs its delegate, type and index
 * first, then loadUI() to build the children, and only then episodeInfo() or varietyInfo() to fill
 * them. An episode click reports an index into the list, while a click on a video row passes the
 * row's whole map up through MediaListCellView to its delegate.
 */
#include "app/PlayCenter/media_list/media_list_cells.h"

#include <QUrl>

#include "app/ComponentCenter/containers/image_additions.h"
#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/PlayCenter/models/media_list_model.h"
#include "app/PlayCenter/models/play_request.h"
#include "app/PlayCenter/video_tools/video_tool.h"
#include "app/PlayCenter/views/episode_button.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/kit/images.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/time_texts.h"

using namespace play_look;

namespace {

constexpr int kEpisodeGap = 6;
constexpr int kLongestStage = 4;  // a longer one is a date
// The corner mark sits 2 pixels inside the picture's top left corner. The text column starts 8
// pixels right of the picture (6 + 128 + 8 = 142), and the stage line begins where the title ends
// (8 + 56 = 64).
constexpr QRect kThumbnail(6, 9, 128, 72);
constexpr QRect kCornerMark(8, 11, 32, 16);
constexpr QRect kTitle(142, 8, 114, 56);
constexpr QRect kStage(142, 64, 114, 18);

// A missing value, or one that is not a number, reads as "0", so callers can compare texts without
// checking first.
QString numberText(const QVariantMap& item, const char* key) {
  return isNumber(item.value(key)) ? textOf(item.value(key)) : "0";
}

// The fee is tested first, so a video with fee 1 and vtype 2 gets the members' mark. Without
// either the pixmap is null, which leaves the corner empty.
QPixmap cornerMark(const QVariantMap& item, const char* forMembers, const char* forPreviews) {
  if (numberText(item, "fee") == "1") return kit::image(forMembers);
  return numberText(item, "vtype") == "2" ? kit::image(forPreviews) : QPixmap();
}

QString stageText(const QVariantMap& item) {
  // A variety show is known by its issue, so stage 12 reads "12期". Other videos, and issues with
  // stage 0, show their playing time, or nothing if there is no duration.
  const bool byIssue = numberText(item, "showCategory").toInt() == MirvoVideoTool::kVarietyCategory;
  if (byIssue && MVHD_integerValueForKey(item, "stage") != 0)
    return textOf(item.value("stage")) + "期";
  if (!isText(item.value("duration"))) return {};
  return MVPlayTimeString(MVHD_integerValueForKey(item, "duration"));
}

}  // namespace

MediaListCellVarietyViewController::MediaListCellVarietyViewController(QWidget* parent)
    : NUVTableRowView(parent),
      imgView(new QLabel(this)),
      cornerImageView(new QLabel(this)),
      varietyTitleTextField(makeLabel(this, "", 13, white(0.9))),
      stageTextField(makeLabel(this, "", 12, white(0.45))),
      floatingView(new MyCustomButton(this)) {
  setFixedSize(kSize);
  hoverColor = white(0.08);
  imgView->setGeometry(kThumbnail);
  imgView->setScaledContents(true);
  cornerImageView->setGeometry(kCornerMark);
  varietyTitleTextField->setGeometry(kTitle);
  varietyTitleTextField->wrapsAnywhere = true;
  varietyTitleTextField->setAlignment(Qt::AlignTop);
  stageTextField->setGeometry(kStage);
  // rect() is right only because setFixedSize() came first. The button spans the whole row, so a
  // click need not hit the picture or the title.
  floatingView->setGeometry(rect());
  floatingView->setCoverImage({});  // The row lights up behind its picture.
  floatingView->setCursor(Qt::PointingHandCursor);
  floatingView->setFocusPolicy(Qt::TabFocus);
  floatingView->addTaget(this, [this](MyCustomButton*) { viewClick(); });
}

void MediaListCellVarietyViewController::setVideoInfo(const QVariantMap& item) {
  mVideoInfo = item;
  const QString title = MVHD_asString(item.value("title"));
  // The colour is set for the playing video and not put back for others, so this relies on a new
  // cell being made for each row.
  if (numberText(item, "state") != "0")
    varietyTitleTextField->setTextColor(colorWithString(u"2FB3FF"));
  varietyTitleTextField->setText(title);
  setPlainToolTip(this, title);
  // The name goes on the button because that is what takes the keyboard focus.
  floatingView->setAccessibleName(title);
  stageTextField->setText(stageText(item));
  cornerImageView->setPixmap(cornerMark(item, "cornermark_vip", "playListViewPreview"));
  loadThumbnail();
}

void MediaListCellVarietyViewController::loadThumbnail() {
  const QString picture = listedPicture(mVideoInfo);
  // A download's picture is a local file and is read at once. Others are fetched by URL, with a
  // default image passed along; without a picture nothing is requested.
  if (mVideoInfo.value(data_sources::kKey) == data_sources::kDownloads)
    return imgView->setPixmap(QPixmap(picture));
  if (!picture.isNull())
    obx_setResizedImageWithURL(imgView, QUrl(picture), kit::image("defaultbk_black"), {});
}

void MediaListCellVarietyViewController::viewClick() {
  if (delegate) delegate->playVideoWithParam(mVideoInfo);
}

void MediaListCellView::loadUI() {
  if (type == kEpisodes) return layoutEpisodeType();
  layoutVarietyType();
}

void MediaListCellView::layoutEpisodeType() {
  for (int i = 0; i < kEpisodesPerRow; ++i) {
    // Each button has a gap on its left: the first starts at 6 and the second at episodeWidth +
    // 12.
    const QRect frame((episodeWidth + kEpisodeGap) * i + kEpisodeGap, 0, episodeWidth,
                      episodeHeight);
    auto* button = new EpisodeBtn(frame, kit::image("playlistEpsode"), this);
    button->index = i;
    button->singleStype = true;
    button->normalTextColor = Qt::white;
    button->norImage = kit::image("playlistEpsode");
    button->highImage = kit::image("playlistEpsodeHigh");
    button->selectedImage = kit::image("playlistEpsodeSelected");
    button->setFont(mv_pingfangRegularFontWithSize(13));
    button->setCursor(Qt::PointingHandCursor);
    // Buttons stay hidden until episodeInfo() has an item for them, so a short last row shows no
    // empty ones.
    button->hide();
    connect(button, &QAbstractButton::clicked, this, [=, this] { cellItemClick(button); });
    mButtons << button;
  }
}

void MediaListCellView::layoutVarietyType() {
  mVarietyVC = new MediaListCellVarietyViewController(this);
  mVarietyVC->delegate = this;
}

void MediaListCellView::episodeInfo(const QList<QVariantMap>& items, int32_t currentSeq) {
  for (qsizetype i = 0; i < std::min(items.size(), mButtons.size()); ++i) {
    QString label = numberText(items[i], "stage");
    // A stage such as "20240105" has eight characters and would not suit a small button, so the
    // "seq" is shown instead. "1024" has four and is kept.
    if (label.size() > kLongestStage) label = numberText(items[i], "seq");
    EpisodeBtn* button = mButtons[i];
    button->setText(label);
    button->setSelected(MVHD_asInt(label) == currentSeq);
    button->cornerImage = cornerMark(items[i], "vip", "preview");
    setPlainToolTip(button, MVHD_asString(items[i].value("title")));
    button->show();
  }
}

void MediaListCellView::varietyInfo(const QVariantMap& item) {
  // An episode row has no such view, so the call does nothing there.
  if (mVarietyVC) mVarietyVC->setVideoInfo(item);
}

void MediaListCellView::cellItemClick(const EpisodeBtn* sender) {
  // `index` is that of the row's first button: in a row that starts at 60, the button with index 3
  // reports 63.
  if (delegate) delegate->listCellSelected(index + sender->index);
}

void MediaListCellView::playVideoWithParam(const QVariantMap& item) {
  if (delegate) delegate->playVideoWithParam(item);
}
