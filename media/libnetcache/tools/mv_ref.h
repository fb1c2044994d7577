#pragma once

#include <memory>

// One counted reference. Objects that are held this way are made with std::make_shared.
template <class T>
using MVRefPtr = std::shared_ptr<T>;

// Base of what the cache's threads share: it is deleted with its last MVRefPtr.
class MVRefBase {
 public:
  virtual ~MVRefBase() = default;

 protected:
  MVRefBase() = default;
  MVRefBase(const MVRefBase&) = default;
  MVRefBase& operator=(const MVRefBase&) = default;
};
