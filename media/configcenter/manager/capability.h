#pragma once

class IConfigManagerCenter;

// A question about what the device can do. The caller fills one in and hands it to the manager's
// QueryCapability; it belongs to the caller's thread.
class ICapability {
 public:
  virtual ~ICapability() = default;

  virtual bool Query(IConfigManagerCenter& /*manager*/, void* /*argument*/) { return false; }
};
