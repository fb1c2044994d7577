#pragma once

#include <QVariant>

#include "app/ComponentCenter/controls/views.h"
#include "sdk/kit/weak.h"

class EpisodeBtn;
class MVTextField;
class MyCustomButton;
class QLabel;

class MediaListCellVarietyDelegate {
 public:
  virtual void playVideoWithParam(const QVariantMap& item) = 0;

 protected:
  ~MediaListCellVarietyDelegate() = default;
};

// One video: its picture, its title, and its issue or duration.
class MediaListCellVarietyViewController : public NUVTableRowView {
 public:
  static constexpr QSize kSize{260, 90};

  explicit MediaListCellVarietyViewController(QWidget* parent = nullptr);

  void setVideoInfo(const QVariantMap& item);
  void viewClick();

  kit::Weak<MediaListCellVarietyDelegate> delegate;
  QLabel* const imgView;
  QLabel* const cornerImageView;
  MVTextField* const varietyTitleTextField;
  MVTextField* const stageTextField;
  MyCustomButton* const floatingView;

 private:
  void loadThumbnail();

  QVariantMap mVideoInfo;
};

class MediaListCellViewDelegate {
 public:
  virtual void listCellSelected(int32_t index) = 0;
  virtual void playVideoWithParam(const QVariantMap& item) = 0;

 protected:
  ~MediaListCellViewDelegate() = default;
};

// A row of the media list: up to six episode buttons, or one video. Set its members, call loadUI,
// then fill it once.
class MediaListCellView : public QWidget, public MediaListCellVarietyDelegate {
 public:
  enum Type { kEpisodes = 0, kVideo = 1 };
  static constexpr int kEpisodesPerRow = 6;
  static constexpr int episodeWidth = 36;
  static constexpr int episodeHeight = 36;

  using QWidget::QWidget;

  void loadUI();
  // Selects the button whose label is `currentSeq`.
  void episodeInfo(const QList<QVariantMap>& items, int32_t currentSeq);
  void varietyInfo(const QVariantMap& item);
  void playVideoWithParam(const QVariantMap& item) override;

  kit::Weak<MediaListCellViewDelegate> delegate;
  Type type = kEpisodes;
  int32_t index = 0;  // of its first item

 private:
  void layoutEpisodeType();
  void layoutVarietyType();
  void cellItemClick(const EpisodeBtn* sender);

  QList<EpisodeBtn*> mButtons;
  MediaListCellVarietyViewController* mVarietyVC = nullptr;
};
