#pragma once

#include <filesystem>
#include <memory>

#include "service/catalogue.h"

namespace service {

// The catalogue with the films of the user's folder, which a thread of its own follows: the drive
// may be slow, hang or be away. Any thread may ask.
class OwnCollection {
 public:
  // What is known of the files is kept in `memory`, for the next start. Without a folder there are
  // only samples.
  OwnCollection(const std::filesystem::path& folder, const std::filesystem::path& memory);
  // Waits for the thread only while the drive answers.
  ~OwnCollection();

  // Waits for news of the folder, unless its drive is slow: then they come with a later call.
  std::shared_ptr<const Catalogue> catalogue();
  // The next call looks into all folders. The others do so only after some seconds.
  void expectChanges();
  // True while the drive has not answered for some seconds.
  bool hangs() const;

 private:
  class Follower;
  const std::shared_ptr<Follower> mFollower;  // the thread has its share
};

}  // namespace service
