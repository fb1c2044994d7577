/*
 * Lays out the search popup's words as rows and marks the selected one. setWords() stores the list
 * and reloads the table, which gets the count, height and view of its rows from the callbacks
 * given in the constructor. A change of selection comes back as a signal, and showSelection() then
 * switches the backgrounds.
 */
#include "app/MainCenter/search/word_table.h"

#include <QBoxLayout>

#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/kit/images.h"

namespace {

constexpr int kRowHeight = 31;
constexpr int kRowInset = 12;

}  // namespace

NUVSearchTableRowView::NUVSearchTableRowView(const QString& word, const QPixmap& rank) {
  const MVColorManager* colors = MVColorManager::sharedManager();
  QPalette selection = palette();
  // The selection colour is set once, as the Window colour; it shows while setSelected() has the
  // background filled.
  selection.setColor(QPalette::Window, colors->channelSelectedBackgroundColor());
  setPalette(selection);
  setBackgroundRole(QPalette::Window);

  auto* row = new QHBoxLayout(this);
  row->setContentsMargins(kRowInset, 0, kRowInset, 0);
  row->setSpacing(10);
  if (!rank.isNull()) {
    auto* picture = new QLabel;
    picture->setPixmap(rank);
    row->addWidget(picture);
  }
  auto* text = new MVTextField(word);
  text->setFont(NUVFontManeger::sharedInstance()->fontPingfangRegular12());
  text->hoverColor = colors->channelSelectedTitleColor();
  text->setEnableLink(true);
  row->addWidget(text, 1);
}

WordTable::WordTable(bool ranked, QWidget* parent)
    : RowsView({.numberOfRows = [this] { return static_cast<int>(mWords.size()); },
                .heightOfRow = [](int) { return kRowHeight; },
                .viewForRow =
                    [this, ranked](int row) {
                      // Ranks count from one: row 0 gets "number1".
                      const QPixmap rank =
                          ranked ? kit::image(QString("number%1").arg(row + 1)) : QPixmap();
                      return new NUVSearchTableRowView(mWords[row], rank);
                    },
                .shouldSelectRow = [](int) { return true; }},
               parent) {
  setRowSpacing(kRowPitch - kRowHeight);
  setFocusPolicy(Qt::NoFocus);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  viewport()->setAutoFillBackground(false);
  widget()->setAutoFillBackground(false);
  connect(this, &RowsView::selectionChanged, this, &WordTable::showSelection);
}

void WordTable::setWords(const QStringList& words) {
  mWords = words;
  reloadData();
}

int WordTable::lastVisibleRow() const {
  // Goes up from the bottom past the rows that are cut off: of ten words with the last four
  // hidden, it starts at 9 and stops at 5. An empty list starts at -1 and skips the loop.
  int row = static_cast<int>(mWords.size()) - 1;
  while (row >= 0 && !view::isVisible(rowView(row))) --row;
  return row;
}

void WordTable::showSelection() {
  for (int row = 0; row < mWords.size(); ++row) {
    // The cast holds because viewForRow makes no other type. The loop covers the unselected rows
    // too, so that the one selected before loses its background.
    static_cast<NUVSearchTableRowView*>(rowView(row))->setSelected(row == selectedRow());
  }
  widget()->update();
}
