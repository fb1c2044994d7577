// The finished film: its name, and the merge as the task sees it.

#include <algorithm>

#include "common/xo/util/encodings.h"
#include "common/xo/util/files.h"
#include "daemon/merge/post_processing.h"
#include "daemon/merge/store_name.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mx_resource_base.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

using xo::utils::filesystem_exists;
using xo::utils::filesystem_remove;

// The name is a video's title, never a path.
std::string without_separators(std::string title) {
  std::ranges::replace_if(
      title, [](char c) { return c == '/' || c == '\\' || c == '\0'; }, '_');
  return title;
}

// Not a hidden file: the viewer would look for it in vain, and some program might obey it.
std::string name_from(const std::string& title) {
  return without_separators(title.starts_with('.') ? "_" + title : title);
}

void log_outcome(const char* text) {
  logger().log(LM_INFO, "[source_mx_resource_base::post_processing] %s\n", text);
}

}  // namespace

bool source_mx_resource_base::take_common_key(const query_item& item) {
  const auto& [key, value] = item;
  if (key == "st") desired_quality(value);
  if (key == "cf") suffix(value);
  if (key == "tf") temp_folder(xo::utils::urldecode(value, true));
  if (key == "ovwf") overwrite_existing_destfile(value);
  if (key != "sn" || store_name(name_from(xo::utils::urldecode(value, true))) >= 0) {
    return true;
  }
  state(FAILED);
  return false;
}

int source_mx_resource_base::post_processing(bool post) {
  const unsigned cancellations = mCancellations;
  if (!post) {
    merge(cancellations);
  } else if (const auto owner = task()) {
    owner->status(DL_MEDIA_MERGING);
    host().post_to_merge(
        [self = shared_from_this(), cancellations] { self->merge(cancellations); });
  }
  return 0;
}

std::string source_mx_resource_base::choose_destination() {
  std::unique_lock lock(mLock);
  if (mUnstored) return mUnstored->dest;
  for (const std::string& name : {store_name(), name_from(mVideo.title), name_from(mEvid)}) {
    if (mGivenName.empty()) mGivenName = name;
  }
  const std::string name = mGivenName;
  lock.unlock();

  // Another task's film of this name may wait to be stored, and must not be merged over.
  const auto reserved = [this](const std::string& dest) {
    return !swap_file_claim::take(dest) || note().is_of_another(dest);
  };
  const std::string path =
      final_store_path(name, suffix(), overwrite_existing_destfile(), reserved);
  // What a kill has left there; without its media it would pass for another finished film.
  if (!overwrite_existing_destfile()) filesystem_remove(path);
  replace_store_name(path);
  return path;
}

std::string source_mx_resource_base::film_made_before() const {
  std::vector<std::string> segments;
  segment_swap_filenames(segments);
  return note().find(segments);
}

void source_mx_resource_base::tell_success(const std::string& film) {
  const auto owner = task();
  if (!owner) return;
  replace_store_name(film);
  owner->status(DL_MEDIA_MERGED);
  // First: with the note there, a delete would take a film that the application counts as finished.
  if (host().is_heard()) note().drop();
  owner->status(DL_SUCCEEDED);
  log_outcome("merge ok");
}

void source_mx_resource_base::merge(unsigned cancellations) {
  const auto owner = task();
  // A pause and a start during a copy, which can't be stopped, bring a second job.
  if (!owner || owner->status() == DL_SUCCEEDED) return;
  const auto cancelled = [&] {
    return mCancellations != cancellations || owner->status() == DL_PAUSED;
  };
  const auto fail = [&](const char* why) {
    if (!cancelled() && owner->change_status(DL_MEDIA_MERGING, DL_MEDIA_MERGE_FAILED)) {
      log_outcome(why);
    }
  };

  if (const std::string film = film_made_before(); !film.empty()) return tell_success(film);

  log_outcome("begin merge");
  const std::string dest = choose_destination();
  std::vector<std::string> files;
  segment_swap_filenames(files);
  if (files.empty()) return fail("no segment");

  // Should we be killed, only the application can remove what the merge leaves.
  std::unique_lock lock(mLock);
  mMergeDest = dest;
  lock.unlock();
  xo::utils::ensure_directory_path("VideoCache");
  // A film that is there already isn't this task's before it is replaced.
  if (!filesystem_exists(dest)) note().write(dest);
  owner->print_info();

  const int result = merge_segments(files, dest, cancelled);
  lock.lock();
  if (result == kMergeNotStored || result == kMergeDone) mUnstored.reset();
  if (result == kMergeNotStored) mUnstored = {dest, swap_file_claim::take(dest)};
  if (!mUnstored) mMergeDest.clear();
  lock.unlock();
  if (result != kMergeDone || owner->stopped()) note().drop();
  if (owner->stopped()) {
    if (result == kMergeDone) filesystem_remove(dest);
    if (result == kMergeNotStored) clear();
    return;
  }
  if (result == kMergeStopped) return;
  if (result != kMergeDone) return fail("merge fail");
  // Even when paused by now: the segments are gone, so there is nothing left to start.
  tell_success(dest);
}

}  // namespace mxget
