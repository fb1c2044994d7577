/*
 * Keeps module views built ahead for up to three channels. Saving a channel replaces its earlier
 * entry or, when the cache is full, pushes out the oldest.
 */
#include "app/MainCenter/cms_modules/ui_cache.h"

namespace {

constexpr int kMostChannels = 3;

}  // namespace

CMSUICache* CMSUICache::sharedCache() {
  static auto* cache = new CMSUICache;
  return cache;
}

ModuleViewsByRow CMSUICache::saveUICacheForChannel(const QString& channel,
                                                   const ModuleViewModels& moduleViewModels) {
  const auto earlier = std::ranges::find(mUiCache, channel, &Entry::channel);
  // Goes before the size check, so saving a known channel again pushes no other one out.
  if (earlier != mUiCache.end()) drop(earlier - mUiCache.begin());
  if (mUiCache.size() == kMostChannels) drop(0);

  ModuleViewsByRow views;
  for (int row = 0; row < moduleViewModels.size(); ++row) {
    // A row without a model is skipped, and the others keep their row numbers as keys.
    if (!moduleViewModels[row]) continue;
    if (auto* view = CMSModuleViewFactory::createModuleViewWithViewModel(moduleViewModels[row]))
      views.insert(row, view);
  }
  mUiCache.append({channel, views});
  return views;
}

ModuleViewsByRow CMSUICache::UIDataForChannel(const QString& channel) const {
  const auto found = std::ranges::find(mUiCache, channel, &Entry::channel);
  return found == mUiCache.end() ? ModuleViewsByRow() : found->views;
}

void CMSUICache::drop(qsizetype index) {
  const Entry entry = mUiCache.takeAt(index);
  for (CMSModuleView* view : entry.views) {
    // The pointer is null if the view was deleted elsewhere, and a view with a parent belongs to
    // that parent.
    if (view && !view->parentWidget()) delete view;
  }
}
