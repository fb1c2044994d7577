/*
 * Shows a channel's items as tabs and has the delegate open the page of the selected one.
 * loadSecondChannels starts anew at the first item, while replaceSecondChannels swaps the list
 * under an open page and opens nothing. Both keep dataSource, selectedIndex and the titles in
 * step, because a click is looked up by index alone.
 */
#include "app/MainCenter/channel_bar/second_channel_view.h"

#include "app/MainCenter/cms_items/page_look.h"
#include "app/kit/pin_layout.h"

CMSSecondChannelView::CMSSecondChannelView(QWidget* parent)
    : MVView(parent),
      containerView(new ButtonStrip(this, [this](int index) { secondChannelClick(index); })) {
  setBackgroundColor(look::colors().mainBackgroundColor());
  (new kit::PinLayout(this))->pin(containerView).top().centerX();
}

void CMSSecondChannelView::loadSecondChannels(const CMSChannelItems& items) {
  dataSource = items;
  selectedIndex = 0;
  layoutUI();
  const CMSChannelItemModel first = items.value(0);
  const QString channel = first.type == "native" ? first.channelId : QString();
  // The exchange runs first, so the channel is remembered even if the page then stays. A null
  // channel, as for a web page, never counts as a repeat.
  const bool isAgain = std::exchange(mPreviousChannel, channel) == channel && !channel.isNull();
  // A click on another tab leaves mPreviousChannel as it was, so the delegate has to confirm what
  // is in view.
  if (isAgain && delegate && delegate->showsNativeChannel(channel)) return;
  open(first, "load");
}

bool CMSSecondChannelView::replaceSecondChannels(const CMSChannelItems& items) {
  if (selectedIndex >= dataSource.size()) return false;
  const auto open = std::ranges::find_if(items, [&](const CMSChannelItemModel& item) {
    return item.hasPageOf(dataSource[selectedIndex]);
  });
  if (open == items.end()) return false;
  // The search reads the old dataSource, so that is replaced only afterwards. A page that moves
  // from index 2 to 0 keeps its selection.
  selectedIndex = int(open - items.begin());
  dataSource = items;
  layoutUI();
  containerView->select(selectedIndex);
  return true;
}

void CMSSecondChannelView::layoutUI() {
  QStringList titles;
  for (const CMSChannelItemModel& item : std::as_const(dataSource)) titles.append(item.subtitle);
  // A single item needs no choice, so the bar stays empty.
  containerView->setTitles(titles.size() > 1 ? titles : QStringList());
}

void CMSSecondChannelView::secondChannelClick(int index) {
  selectedIndex = index;
  open(dataSource.value(index), "second");
}

void CMSSecondChannelView::open(const CMSChannelItemModel& item, const char* occasion) {
  if (!delegate) return;
  if (item.type == "H5") {
    qInfo("%s h5 channel %s", occasion, qUtf8Printable(item.url));
    delegate->loadH5Channel(item.url, item.vvSource);
  } else if (item.type == "native") {
    qInfo("%s native channel %s", occasion, qUtf8Printable(item.channelId));
    delegate->loadNativeChannel(item.channelId, item.vvSource);
  }
}
