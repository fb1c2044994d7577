#pragma once

#include "app/ComponentCenter/controls/views.h"

class ChannelButton;
class ImageTextFiled;
class MVBackView;
class MVButton;
class MVInputField;
class MyCustomButton;
class QLabel;

namespace kit {
class PinLayout;
}

// The controls at the top of the main window. The main view gives them their actions.
class TopBar : public MVView {
 public:
  static constexpr int kHeight = 62;

  explicit TopBar(QWidget* parent = nullptr);

  // The two pictures are fetched, unless their address is empty.
  void showUser(const QString& name, const QUrl& avatar, const QUrl& vipIcon);
  void showGuest();

  MVBackView* const backView;
  ImageTextFiled* const logoLabel;
  MVView* const searchBackingView;
  MVInputField* const searchField;
  ChannelButton* const searchButton;
  ChannelButton* const subscirbeButton;
  ChannelButton* const downloadButton;
  MyCustomButton* const playRecord;
  MyCustomButton* const refreshButton;
  MyCustomButton* const loginedButton;
  QLabel* const vipIconImageView;
  MVButton* const loginTextButton;
  MyCustomButton* const menuButton;

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  void dressButtons();
  void dressSearch();
  void layOut();
  void placeSearch();
  void keepRoomBesideAvatar(bool keep);

  kit::PinLayout* const mPins;
  std::unique_ptr<QObject> mPictureLoads;  // their answers come only while it lives
};
