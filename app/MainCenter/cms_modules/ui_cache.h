#pragma once

#include <QPointer>

#include "app/MainCenter/cms_modules/module_view.h"

using ModuleViewsByRow = QMap<int, QPointer<CMSModuleView>>;

// Module views that are built ahead of their page, for a few channels. It deletes a view that it
// drops unless a page has taken it. Main thread only.
class CMSUICache {
 public:
  static CMSUICache* sharedCache();

  ModuleViewsByRow saveUICacheForChannel(const QString& channel,
                                         const ModuleViewModels& moduleViewModels);
  ModuleViewsByRow UIDataForChannel(const QString& channel) const;

 private:
  struct Entry {
    QString channel;
    ModuleViewsByRow views;
  };

  void drop(qsizetype index);

  QList<Entry> mUiCache;  // the oldest first
};
