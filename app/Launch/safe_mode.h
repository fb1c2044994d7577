#pragma once

#include <QVariantList>

// Notices when the application crashes at every start. Main thread only.
class NUVSafeModeHelper {
 public:
  static NUVSafeModeHelper* sharedInstance();

  // At each start.
  void addRecord();
  // Whether this is at least the third start in a row that has not come to rest.
  bool continuousCrashed() const;
  // When a start has reached the idle stage or an orderly quit.
  void cleanAllRecords();
};
