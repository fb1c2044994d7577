// How a descriptor becomes a sprite: the classes by their names, and each one's attributes.

#include "app/PlayCenter/barrage_engine/barrage_sprite.h"
#include "sdk/kit/factory.h"

namespace {

using Factory = kit::Factory<BarrageSprite>;

// The names are registered once, by the first call, because the static's initializer runs only
// then. A class has to be listed here before a descriptor can name it.
std::unique_ptr<BarrageSprite> makeSprite(const QString& name) {
  [[maybe_unused]] static const bool registered = [] {
    Factory::add<BarrageSprite>("BarrageSprite");
    Factory::add<BarrageWalkSprite>("BarrageWalkSprite");
    Factory::add<BarrageFloatSprite>("BarrageFloatSprite");
    Factory::add<BarrageWalkTextSprite>("BarrageWalkTextSprite");
    Factory::add<BarrageWalkImageSprite>("BarrageWalkImageSprite");
    Factory::add<BarrageFloatTextSprite>("BarrageFloatTextSprite");
    Factory::add<BarrageFloatImageSprite>("BarrageFloatImageSprite");
    return true;
  }();
  return Factory::make(name);
}

// An absent key leaves the attribute as the constructor set it. A key that is present overwrites
// it even if its value can't be converted: value() then gives the type's default, such as 0 for a
// number.
template <class Value>
void take(const QVariantMap& params, const QString& name, Value& attribute) {
  if (params.contains(name)) attribute = params[name].value<Value>();
}

void takeText(const QVariantMap& params, BarrageTextProtocol& attributes) {
  take(params, "text", attributes.text);
  take(params, "textColor", attributes.textColor);
  take(params, "fontSize", attributes.fontSize);
  take(params, "fontFamily", attributes.fontFamily);
  take(params, "shadowColor", attributes.shadowColor);
  take(params, "shadowOffset", attributes.shadowOffset);
  take(params, "shadowBlurRadius", attributes.shadowBlurRadius);
  // Not done by take(), which would ask the variant for a std::optional instead of the text inside
  // it.
  if (params.contains("attributedText"))
    attributes.attributedText = params["attributedText"].value<AttributedString>();
}

}  // namespace

// Null if the name makes no sprite, so callers have to check.
std::unique_ptr<BarrageSprite> BarrageSpriteFactory::createSpriteWithDescriptor(
    const BarrageDescriptor& descriptor) {
  auto sprite = makeSprite(descriptor.spriteName);
  if (sprite) sprite->setParams(descriptor.params);
  return sprite;
}

// Compares the exact class by means of a sample made for the call: a BarrageFloatTextSprite is no
// BarrageFloatSprite here, although it derives from it. The null check comes first because typeid
// throws on a dereferenced null pointer.
bool BarrageSpriteFactory::isOfClass(const BarrageSprite& sprite, const QString& name) {
  const auto sample = makeSprite(name);
  return sample && typeid(*sample.get()) == typeid(sprite);
}

void BarrageSprite::setParams(const QVariantMap& params) {
  take(params, "delay", delay);
  take(params, "timestamp", timestamp);
  take(params, "z_index", z_index);
  take(params, "origin", origin);
  take(params, "border", border);
  take(params, "cornerRadius", cornerRadius);
  take(params, "mandatorySize", mandatorySize);
  take(params, "backgroundColor", backgroundColor);
  take(params, "borderWidth", borderWidth);
  take(params, "borderColor", borderColor);
}

void BarrageWalkSprite::setParams(const QVariantMap& params) {
  BarrageSprite::setParams(params);
  take(params, "direction", direction);
  take(params, "speed", speed);
}

void BarrageFloatSprite::setParams(const QVariantMap& params) {
  BarrageSprite::setParams(params);
  take(params, "direction", direction);
  // The duration goes through its setter, with the present value when the key is absent, so the
  // setter runs either way.
  setDuration(params.value("duration", mDuration).toDouble());
}

// What isn't named here keeps the struct's defaults, such as a font size of 20.
BarrageWalkTextSprite::BarrageWalkTextSprite()
    : BarrageTextProtocol{.textColor = Qt::white,
                          .shadowColor = Qt::black,
                          .shadowOffset = {0, 0},
                          .shadowBlurRadius = 1} {}

void BarrageWalkTextSprite::setParams(const QVariantMap& params) {
  BarrageWalkSprite::setParams(params);
  takeText(params, *this);
}

// The shadow colour stays invalid, so no shadow is drawn unless the parameters bring one. The
// offset then puts it one unit below the text.
BarrageFloatTextSprite::BarrageFloatTextSprite()
    : BarrageTextProtocol{.textColor = Qt::black, .shadowOffset = {0, -1}} {}

void BarrageFloatTextSprite::setParams(const QVariantMap& params) {
  BarrageFloatSprite::setParams(params);
  takeText(params, *this);
}

// Works on a copy, so the sprite's own blur radius stays as it was set. The view is created
// without a parent, which leaves its ownership to the caller.
BarrageSpriteView* BarrageFloatTextSprite::bindingView() const {
  BarrageTextProtocol sharp = *this;
  sharp.shadowBlurRadius = 0;
  return new BarrageSpriteView(sharp, false);
}

void BarrageWalkImageSprite::setParams(const QVariantMap& params) {
  BarrageWalkSprite::setParams(params);
  take(params, "image", image);
}

void BarrageFloatImageSprite::setParams(const QVariantMap& params) {
  BarrageFloatSprite::setParams(params);
  take(params, "image", image);
}
