#pragma once

#include "app/MainCenter/channel_bar/button_strip.h"
#include "app/MainCenter/cms_data/channel_list.h"
#include "sdk/kit/weak.h"

class CMSSecondChannelViewDelegate {
 public:
  virtual void loadNativeChannel(const QString& channelId, const QString& vvSource) = 0;
  virtual void loadH5Channel(const QString& url, const QString& vvSource) = 0;
  // Whether that channel's page is what the viewer sees now.
  virtual bool showsNativeChannel(const QString& channelId) const = 0;

 protected:
  ~CMSSecondChannelViewDelegate() = default;
};

// The bar of a channel's items, each a content page or a web page.
class CMSSecondChannelView : public MVView {
 public:
  explicit CMSSecondChannelView(QWidget* parent = nullptr);

  // Opens the first, unless that is the page in view.
  void loadSecondChannels(const CMSChannelItems& items);
  // Shows these in place of the former, with the same page open. False, and nothing changes, when
  // it is not among them.
  bool replaceSecondChannels(const CMSChannelItems& items);

  kit::Weak<CMSSecondChannelViewDelegate> delegate;
  ButtonStrip* const containerView;
  CMSChannelItems dataSource;
  int selectedIndex = 0;

 private:
  void layoutUI();
  void secondChannelClick(int index);
  void open(const CMSChannelItemModel& item, const char* occasion);

  QString mPreviousChannel;
};
