/*
 * Remembers the last release and turns a press with the same scan code and time into a copy marked
 * as a repeat.
 */
#include "app/kit/key_repeats.h"

namespace kit {
namespace {

class Repeat : public QKeyEvent {
 public:
  explicit Repeat(const QKeyEvent& press) : QKeyEvent(press) { m_autoRepeat = true; }
};

}  // namespace

std::unique_ptr<QKeyEvent> KeyRepeats::missed(const QEvent& event) {
  if (event.type() != QEvent::KeyPress && event.type() != QEvent::KeyRelease) return nullptr;
  const auto& key = static_cast<const QKeyEvent&>(event);
  if (event.type() == QEvent::KeyRelease) {
    mScanCode = key.nativeScanCode();
    mTime = key.timestamp();
    return nullptr;
  }
  // Zero means no release with a known scan code, so nothing can match it.
  const bool isHeld =
      mScanCode != 0 && key.nativeScanCode() == mScanCode && key.timestamp() == mTime;
  return isHeld && !key.isAutoRepeat() ? std::make_unique<Repeat>(key) : nullptr;
}

}  // namespace kit
