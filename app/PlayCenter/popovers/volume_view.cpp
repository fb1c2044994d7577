/*
 * Stacks the volume's number, a slider and a mute button in a narrow panel. Moving the slider or
 * clicking the button only asks the delegate for a volume. The owner answers through updateVolume,
 * which sets the number, the slider and the icon together. Crossing the panel's edge updates the
 * hover flag, and leaving it also tells the delegate where the pointer went.
 */
#include "app/PlayCenter/popovers/volume_view.h"

#include <QMouseEvent>
#include <QSlider>
#include <QStyle>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/kit/pin_layout.h"

using namespace play_look;

namespace {

constexpr QSize kSize(44, 164);
constexpr int kEndHeight = 32;  // of the number above the slider and the button below it
constexpr int kVolumeAfterSilence = 50;

constexpr char kSliderLook[] = R"(
  QSlider::groove { width: 4px; border-radius: 2px; background: rgba(255, 255, 255, 60); }
  QSlider::add-page { border-radius: 2px; background: #148aff; }
  QSlider::handle { height: 12px; margin: 0 -4px; border-radius: 6px; background: white; }
)";
// Has to equal the handle's height in the style above, or the knob misses the pointer.
constexpr int kKnobSize = 12;

// Jumps to the pointer, where Qt's own would step towards it.
class Slider : public QSlider {
 public:
  explicit Slider(QWidget* parent) : QSlider(Qt::Vertical, parent) {
    setRange(0, 100);
    setFocusPolicy(Qt::NoFocus);
    setStyleSheet(kSliderLook);
  }

 protected:
  // A press already counts its own button in buttons(), so it can be handled as a move. The base
  // class is not called, which keeps out its stepping.
  void mousePressEvent(QMouseEvent* event) override { mouseMoveEvent(event); }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (!event->buttons().testFlag(Qt::LeftButton)) return;
    // Half a knob is taken off so that the knob's centre meets the pointer, and the last argument
    // puts the maximum at the top. In this panel the slider is 164 - 2 * 32 = 100 high, leaving 88
    // of travel: y = 50 gives 44 of 88, a volume of 50, and y = 6 or less gives 100.
    setValue(QStyle::sliderValueFromPosition(minimum(), maximum(), event->pos().y() - kKnobSize / 2,
                                             height() - kKnobSize, true));
  }
};

}  // namespace

VolumeViewController::VolumeViewController(QWidget* parent)
    : PlayPanelView(1, parent),
      volumeValueTextField(makeLabel(this, "", 12)),
      volumeSlider(new Slider(this)),
      muteBtn(makeImageButton(this, "voice", "静音", [this] { muteBtnClick(); })) {
  setFixedSize(kSize);
  setCornerRadius(kPopUpRadius);
  volumeValueTextField->setAlignment(Qt::AlignCenter);
  auto* pins = new kit::PinLayout(this);
  pins->pin(volumeValueTextField).left().right().top().height(kEndHeight);
  pins->pin(volumeSlider).left().right().top(kEndHeight).bottom(kEndHeight);
  pins->pin(muteBtn).left().right().bottom().height(kEndHeight);
  connect(volumeSlider, &QSlider::valueChanged, this, &VolumeViewController::volumeChange);
}

void VolumeViewController::updateVolume(int volume) {
  // Without this, setValue would emit valueChanged and send the owner's own volume back to it as a
  // new request.
  const QSignalBlocker silent(volumeSlider);
  volumeValueTextField->setText(QString::number(volume) + '%');
  volumeSlider->setValue(volume);
  setImages(muteBtn, volume != 0 ? "voice" : "voice_silent");
}

void VolumeViewController::volumeChange(int volume) {
  if (delegate) delegate->changeVolume(volume);
}

// At 70, a click remembers 70 and asks for 0; once updateVolume(0) has moved the slider, the next
// click asks for 70 again. With nothing remembered it asks for 50.
void VolumeViewController::muteBtnClick() {
  if (volumeSlider->value() == 0)
    return volumeChange(mPreviousVolume != 0 ? mPreviousVolume : kVolumeAfterSilence);
  mPreviousVolume = volumeSlider->value();
  volumeChange(0);
}

bool VolumeViewController::event(QEvent* event) {
  if (event->type() == QEvent::Enter) mMouseInView = true;
  if (event->type() == QEvent::Leave) {
    // Cleared before the call, so a delegate that asks mouseInView() gets the new answer.
    mMouseInView = false;
    if (delegate)
      delegate->volumnViewControllerLocationInWindow(this, window()->mapFromGlobal(QCursor::pos()));
  }
  return PlayPanelView::event(event);
}
