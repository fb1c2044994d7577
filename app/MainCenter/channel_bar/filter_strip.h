#pragma once

#include "app/MainCenter/channel_bar/button_strip.h"
#include "app/MainCenter/cms_data/filter_models.h"
#include "sdk/kit/weak.h"

class CMSModuleViewModel;
class CMSSecondChannelViewController;

class CMSSecondChannelViewControllerDeleagte {
 public:
  // The strip itself never calls these two.
  virtual void secondChannelViewControllerTotalHeightDidChanged(
      CMSSecondChannelViewController* /*controller*/, qreal /*height*/) {}
  virtual void secondChannelViewControllerDidUpdateRequestParams(
      CMSSecondChannelViewController* /*controller*/, const QVariantMap& /*params*/) {}
  // Index 0 stands for the channel's own page.
  virtual void secondChannelViewControllerDidChangeFilterItem(
      CMSSecondChannelViewController* controller, const CMSFilterItem& item,
      const QString& channelName, int index) = 0;

 protected:
  ~CMSSecondChannelViewControllerDeleagte() = default;
};

// The tabs of a channel's filter, behind one for the channel's own page.
class CMSSecondChannelViewController : public QWidget {
 public:
  explicit CMSSecondChannelViewController(QWidget* parent = nullptr);

  // Chooses the first tab. A module without a filter empties the strip.
  void reloadWith(const CMSModuleViewModel& module, const QString& channelName);
  void secondChannelClick(int index);

  kit::Weak<CMSSecondChannelViewControllerDeleagte> delegate;
  ButtonStrip* const containerView;
  QList<CMSFilterItem> filterItems;
  QString currentChannel = "";
};
