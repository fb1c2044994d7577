#pragma once

#include "app/PlayCenter/views/backgrounds.h"
#include "sdk/kit/weak.h"

class QSlider;
class VolumeViewController;

class VolumeViewControllerDelegate {
 public:
  virtual void changeVolume(int volume) = 0;
  // The pointer has left the view.
  virtual void volumnViewControllerLocationInWindow(VolumeViewController* sender,
                                                    const QPoint& location) = 0;

 protected:
  ~VolumeViewControllerDelegate() = default;
};

// The volume from 0 to 100. A new value shows when it comes back through updateVolume.
class VolumeViewController : public PlayPanelView {
 public:
  explicit VolumeViewController(QWidget* parent = nullptr);

  void updateVolume(int volume);
  void muteBtnClick();
  bool mouseInView() const { return mMouseInView; }

  kit::Weak<VolumeViewControllerDelegate> delegate;
  MVTextField* const volumeValueTextField;
  QSlider* const volumeSlider;
  MVImageButton* const muteBtn;

 protected:
  bool event(QEvent* event) override;

 private:
  void volumeChange(int volume);

  int mPreviousVolume = 0;  // before the last mute
  bool mMouseInView = false;
};
