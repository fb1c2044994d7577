/*
 * Passes a native session's events on to the frame store of a view. The store is held weakly and
 * promoted for one event at a time, so a call in progress keeps it alive, and events for a
 * vanished view are dropped.
 */
#include "player/playercore/views/display_record.h"

#include "player/playercore/views/frame_store.h"

std::shared_ptr<FrameStore> MXCoreSoftwarePlayerDisplay::displayView() const {
  const std::scoped_lock lock(mLock);
  return mDisplayView.lock();
}

void MXCoreSoftwarePlayerDisplay::setDisplayView(std::weak_ptr<FrameStore> view) {
  const std::scoped_lock lock(mLock);
  mDisplayView = std::move(view);
}

void MXCoreSoftwarePlayerDisplay::setEnableSubtitle(bool enable) {
  mEnableSubtitle = enable;
  if (const auto view = displayView()) view->openSubtitle(enable);
}

void MXCoreSoftwarePlayerDisplayCallback(void* display, int event, void* record) {
  const auto* const target = static_cast<MXCoreSoftwarePlayerDisplay*>(display);
  // A size query that ends here or at the next check leaves the caller's record as it was.
  if (!target || !record || target->needDestoryToken()) return;
  const auto view = target->displayView();
  if (!view) return;
  switch (event) {
    case RENDER_EVENT_FRAME:
      return view->renderFrame(*static_cast<const FrameDescriptor*>(record));
    case RENDER_EVENT_DISPLAY_SIZE:
      *static_cast<DisplaySize*>(record) = view->getViewInfo();
      return;
    case RENDER_EVENT_OVERLAY:
      return view->setSubtitle(*static_cast<OverlayPicture*>(record));
  }
}
