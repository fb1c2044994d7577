#pragma once

#include <QColor>
#include <QUrl>

#include <memory>

#include "app/DB/play_log_item_model.h"
#include "app/MainCenter/cms_data/models.h"

class CMSItemViewModel;
using ItemViewModel = std::shared_ptr<CMSItemViewModel>;
using ItemViewModels = QList<ItemViewModel>;

// What a poster, a card, a row or a slide shows. By itself it is the title of a list's section.
// Absent texts are null.
class CMSItemViewModel {
 public:
  enum Type : unsigned { kPlain = 0, kHorizontal = 1, kVertical = 2, kFocus = 3, kSlide = 4 };
  enum ResizeType : unsigned { kNoResize = 0, kToMaxWidth = 1, kToMaxHeight = 2 };
  enum SummaryType : unsigned { kNoSummary = 0, kUpdateStatus = 1, kScore = 2 };
  // Only these marks look other than the rest.
  enum MarkType : unsigned { kNoMark = 0, kPayMark = 2, kAttributeMark = 3, kPictureMark = 13 };

  // The kind of the raw data chooses the class.
  static ItemViewModel itemViewModelWithType(const CMSItemModel& rawData);
  static ItemViewModel itemViewModelWithType(const NUVLocalPlayRecord& rawData);

  virtual ~CMSItemViewModel() = default;

  virtual unsigned summaryType() const { return kNoSummary; }
  virtual QString scmString() const { return {}; }
  virtual std::optional<QVariantMap> trackInfo() const { return {}; }
  virtual QVariantMap markExtend() const { return {}; }
  virtual QVariantMap extraTitleProperty() const { return {}; }
  virtual QString controlName() const { return {}; }
  // What the download button asks for; empty when there is none.
  virtual QVariantMap actionParams() const { return {}; }
  virtual QString placeholderName() const { return {}; }
  virtual qreal maxWidth() const { return 0; }
  virtual qreal maxHeight() const { return 0; }
  // -1 when it is not known.
  virtual int playPercetage() const { return 0; }

  QString markText() const;
  unsigned markType() const;
  QUrl markImageURL() const;
  QUrl resizedImageURL() const;
  QString link() const { return action ? action->extra.value : QString(); }

  QString title;
  QString subtitle;
  QUrl imgURL;
  unsigned type = kPlain;
  QString summaryTitle;
  QString spmString;
  QColor markBackgourndColor;
  std::optional<CMSActionModel> action;
  QString pageName;
  unsigned resizeType = kNoResize;
  QUrl verticalImg;
  QString category;
  QString info;
  ItemViewModels dataSource;  // of a ranking
  bool isPlaceHolder = false;
};

// An item of the content service.
class CMSTesselItemViewModel : public CMSItemViewModel {
 public:
  explicit CMSTesselItemViewModel(CMSItemModel model);

  unsigned summaryType() const override;
  QString scmString() const override { return itemModel.scm; }
  std::optional<QVariantMap> trackInfo() const override { return itemModel.itemTrackInfo; }
  QVariantMap markExtend() const override { return itemModel.markExtend; }
  QVariantMap extraTitleProperty() const override { return itemModel.extraProperty; }
  QString controlName() const override;
  QVariantMap actionParams() const override;
  QString placeholderName() const override;
  qreal maxWidth() const override;
  qreal maxHeight() const override;
  int playPercetage() const override;

  const CMSItemModel itemModel;
};

// A show from the guest's own history.
class CMSLocalItemViewModel : public CMSItemViewModel {
 public:
  explicit CMSLocalItemViewModel(const NUVLocalPlayRecord& record);

  QString scmString() const override;
  std::optional<QVariantMap> trackInfo() const override;
  QString placeholderName() const override { return "placeholderWhiteH"; }
  int playPercetage() const override { return int(itemModel.playpercent); }

  const NUVPlayLogItemModel itemModel;
};

// The pairs of an in-app link's query as they stand: nothing is decoded, and a later one wins.
QVariantMap pairsOfQuery(const QString& query);
