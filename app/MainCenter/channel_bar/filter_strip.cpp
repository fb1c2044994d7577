/*
 * Turns a module's filter into tabs and tells the delegate which item is wanted. reloadWith
 * replaces the items and reports the channel's own page at once; later clicks report the item at
 * their index. A click brings only an index, so filterItems and the strip's titles must change
 * together.
 */
#include "app/MainCenter/channel_bar/filter_strip.h"

#include "app/MainCenter/cms_view_models/module_view_model.h"

namespace {

// Lines the first button up with the modules below.
constexpr int kStripLeft = 7;

}  // namespace

CMSSecondChannelViewController::CMSSecondChannelViewController(QWidget* parent)
    : QWidget(parent),
      containerView(new ButtonStrip(this, [this](int index) { secondChannelClick(index); })) {
  containerView->move(kStripLeft, 0);
}

void CMSSecondChannelViewController::reloadWith(const CMSModuleViewModel& module,
                                                const QString& channelName) {
  currentChannel = channelName;
  const auto* filter = dynamic_cast<CMSFilterComponentViewModel*>(module.dataSource.value(0).get());
  // Returns silently only if there was no filter before either. When a filter goes away, the strip
  // is emptied and the delegate still hears of the own page.
  if (!filter && filterItems.isEmpty()) return;

  const CMSFilterItem ownPage{.title = "推荐", .isDefault = true};
  // Three filter items give four tabs, so index 2 is the filter's second item.
  filterItems = filter ? QList{ownPage} + filter->filterItems : QList<CMSFilterItem>();
  QStringList titles;
  for (const CMSFilterItem& item : std::as_const(filterItems)) titles.append(item.title);
  containerView->setTitles(titles);
  if (delegate)
    delegate->secondChannelViewControllerDidChangeFilterItem(this, ownPage, currentChannel, 0);
}

void CMSSecondChannelViewController::secondChannelClick(int index) {
  if (index < 0 || index >= filterItems.size() || !delegate) return;
  delegate->secondChannelViewControllerDidChangeFilterItem(this, filterItems[index], currentChannel,
                                                           index);
}
