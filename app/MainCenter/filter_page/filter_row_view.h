#pragma once

#include <QWidget>

#include "app/MainCenter/cms_data/filter_models.h"
#include "sdk/kit/weak.h"

class CMSChannelButton;
class CMSFilterRowView;
class FlatButton;
class QLabel;

struct Colors {
  static constexpr QColor highlight{23, 156, 255};
};

class CMSFilterRowViewDelegate {
 public:
  virtual void filterRowViewDidClickCollapse(CMSFilterRowView* row) = 0;
  virtual void filterRowViewHeightDidChange(CMSFilterRowView* row, int height) = 0;
  virtual void filterRowViewDidRemoveCondition(CMSFilterRowView* row, const QString& key) = 0;
  // `updatesCondition`: the viewer picked it, in another row than the first.
  virtual void filterRowViewDidSelectItem(CMSFilterRowView* row, int index,
                                          const CMSFilterDataItem& item, bool updatesCondition) = 0;

 protected:
  ~CMSFilterRowViewDelegate() = default;
};

// One category of a filter with its choices; it takes the height that they need. The first row also
// has a chip for each condition picked in the others, the collapse button and the count of results.
class CMSFilterRowView : public QWidget {
 public:
  CMSFilterRowView(bool firstRow, QWidget* parent);

  // Selects the first choice and tells nobody. The chips go.
  void reloadWithCategory(const CMSFilterCategory& category);
  void resetToFirstItem();
  // As a click does, if this is that category's row.
  void selectItem(const QString& categoryTitle, const QString& itemTitle);
  void hideIfCategoryTitle(const QString& title);
  void updateTotalResultCount(int64_t count);
  // Keeps its room, so that the choices beside it stay where they are.
  void forgetTotalResultCount();
  // Adds or retitles the key's chip; a null value removes it.
  void updateCondition(const QString& key, const QString& value);

  // The choices, then the chips.
  const QList<CMSChannelButton*>& buttons() const { return mButtons; }
  CMSChannelButton* selectedButton() const { return mSelectedButton; }

  kit::Weak<CMSFilterRowViewDelegate> delegate;
  const bool isFirstRow;
  QLabel* const titleTextField;
  QLabel* const totalResultTextField;
  FlatButton* const collapseButton;

 private:
  void resizeEvent(QResizeEvent*) override { layoutButtons(); }
  void layoutButtons();
  CMSChannelButton* addButton();
  CMSChannelButton* addChip(const QString& key);
  void removeButton(CMSChannelButton* button);
  void selectButton(int index, bool updatesCondition);
  void removeConditionButton(const QString& key);

  CMSFilterCategory mFilterCategory;
  QList<CMSChannelButton*> mButtons;
  CMSChannelButton* mSelectedButton = nullptr;
  QHash<QString, CMSChannelButton*> mSelectedConditionMapper;
  int mCurrentHeight = 0;  // as last reported
  bool mShouldHideSelf = false;
};
