#pragma once

#include <QKeyEvent>

#include <memory>

namespace kit {

// Finds the presses of a held key that Qt takes for new ones. X11 sends a release before each, with
// the same time, and Qt knows that the two belong together only if the press has come by then.
class KeyRepeats {
 public:
  // Sees all events. Null, or the press that is to take this one's place.
  std::unique_ptr<QKeyEvent> missed(const QEvent& event);

 private:
  quint32 mScanCode = 0;  // these two: of the last release
  quint64 mTime = 0;
};

}  // namespace kit
