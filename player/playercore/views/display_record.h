#pragma once

#include <atomic>
#include <memory>
#include <mutex>

class FrameStore;

// What a native session draws into. It must outlive the session. Any thread may call it.
class MXCoreSoftwarePlayerDisplay {
 public:
  // The view's frame store stands for the view, which only the main thread may touch.
  std::shared_ptr<FrameStore> displayView() const;
  void setDisplayView(std::weak_ptr<FrameStore> view);

  bool enableSubtitle() const { return mEnableSubtitle; }
  void setEnableSubtitle(bool enable);

  // From then on nothing is drawn.
  void setNeedDestory() { mNeedDestoryToken = true; }
  bool needDestoryToken() const { return mNeedDestoryToken; }

 private:
  mutable std::mutex mLock;
  std::weak_ptr<FrameStore> mDisplayView;
  std::atomic<bool> mEnableSubtitle = false;
  std::atomic<bool> mNeedDestoryToken = false;
};

// The RenderCallback whose context is such a record.
void MXCoreSoftwarePlayerDisplayCallback(void* display, int event, void* record);
