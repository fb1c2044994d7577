#include "service/films/own_collection.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

#include "common/films/subtitle_files.h"
#include "service/films/own_titles.h"
#include "service/texts.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kLookAgainAfter = 3s;
constexpr int kRestAfterLook = 10;  // times as long as it took
constexpr auto kPatience = 1s;
constexpr auto kPatienceWithoutList = 3s;
constexpr auto kHanging = 3s;
// Files whose heads can't be read in that time are listed on trust until they are.
constexpr auto kReadingTime = 150ms;
// While many new files are read, those that are known are shown.
constexpr auto kShowEach = 2s;
constexpr size_t kBatch = 64;
constexpr auto kClockTick = 100ms;  // of a file system, at most

}  // namespace

class OwnCollection::Follower {
 public:
  Follower(const fs::path& folder, fs::path memory) : mFolder(folder), mMemory(std::move(memory)) {
    show({}, mFolder.empty() ? OwnFolder::kNone : OwnFolder::kNotSeenYet);
  }

  std::shared_ptr<const Catalogue> catalogue();
  void expectChanges() { mExpectsChanges = true; }
  bool hangs();
  void follow();
  void stop();

 private:
  bool hasChanged();
  void look();
  void read(OwnFiles& files);
  std::vector<OwnFile> knownFilms() const;
  void show(const OwnFiles& files, OwnFolder::State state);
  void letAllGo();
  void noteAnswer() { mLastAnswer = Clock::now(); }

  const fs::path mFolder;
  const fs::path mMemory;
  const std::string mLanguage = desktopLanguage();

  // Only the thread has these.
  OwnFiles mFiles;
  std::vector<OwnFile> mGone;  // they may turn up under another name
  OwnFolder::State mState = OwnFolder::kNone;
  fs::file_time_type mFolderTime;
  Clock::time_point mLookAgainAt;

  std::mutex mLock;
  std::condition_variable mChange;
  std::shared_ptr<const Catalogue> mCatalogue;
  uint64_t mCalls = 0;
  uint64_t mAnswered = 0;  // so many of the calls know what the folder held when they came
  bool mIsBusy = true;
  Clock::time_point mPatienceEnds = Clock::now() + kPatienceWithoutList;  // while it is busy
  bool mIsSlow = false;  // the last look took longer than anybody waits
  std::atomic<Clock::time_point> mLastAnswer = Clock::now();  // of the drive
  std::atomic<bool> mExpectsChanges = false;
  std::atomic<bool> mIsStopped = false;
  bool mHasEnded = false;
};

std::shared_ptr<const Catalogue> OwnCollection::Follower::catalogue() {
  std::unique_lock lock(mLock);
  if (mFolder.empty()) return mCatalogue;
  const uint64_t call = ++mCalls;
  mChange.notify_all();
  if (!mIsSlow) {
    mChange.wait_until(lock, mIsBusy ? mPatienceEnds : Clock::now() + kPatience,
                       [&] { return mAnswered >= call; });
  }
  return mCatalogue;
}

bool OwnCollection::Follower::hangs() {
  const std::scoped_lock lock(mLock);
  return mIsBusy && Clock::now() > mLastAnswer.load() + kHanging;
}

void OwnCollection::Follower::stop() {
  std::unique_lock lock(mLock);
  mIsStopped = true;
  mChange.notify_all();
  mChange.wait_for(lock, kPatience, [&] { return mHasEnded; });
}

void OwnCollection::Follower::follow() {
  mFiles = loadOwnFiles(mMemory);
  if (!mFiles.films.empty()) show(mFiles, OwnFolder::kSeen);
  mState = OwnFolder::kNone;  // so that the first look reads what an earlier version didn't
  std::unique_lock lock(mLock);
  if (!mFiles.films.empty()) mPatienceEnds = Clock::now() + kPatience;
  while (!mIsStopped) {
    const uint64_t calls = mCalls;
    lock.unlock();
    if (hasChanged()) look();
    lock.lock();
    mAnswered = calls;
    mIsBusy = false;
    mChange.notify_all();
    mChange.wait(lock, [&] { return mIsStopped || mCalls > mAnswered; });
    noteAnswer();
    mIsBusy = true;
    mPatienceEnds = Clock::now() + kPatience;
  }
  mHasEnded = true;
  mChange.notify_all();
}

void OwnCollection::Follower::letAllGo() {
  const std::scoped_lock lock(mLock);
  mAnswered = mCalls;
  mPatienceEnds = Clock::now();
  mChange.notify_all();
}

bool OwnCollection::Follower::hasChanged() {
  std::error_code ignored;
  const auto time = fs::last_write_time(mFolder, ignored);
  const bool isOther = std::exchange(mFolderTime, time) != time;
  // The next change might have the same time. One from the future, as on a drive of another system,
  // would have us look at each call.
  const auto age = fs::file_time_type::clock::now() - time;
  if (age > -kClockTick && age < kClockTick) mFolderTime = {};
  return mExpectsChanges.exchange(false) || isOther || Clock::now() >= mLookAgainAt;
}

void OwnCollection::Follower::look() {
  const auto start = Clock::now();
  std::error_code error;
  const bool isThere = fs::is_directory(mFolder, error);
  OwnFiles files = isThere ? listOwnFiles(mFolder, mFiles, [this] { noteAnswer(); }) : OwnFiles();
  const auto took = Clock::now() - start;
  {
    const std::scoped_lock lock(mLock);
    mIsSlow = took > kPatience;
  }

  const auto state = isThere ? OwnFolder::kSeen : OwnFolder::kMissing;
  if (state != mState || files != mFiles) {
    read(files);
    if (mIsStopped) return;
    show(files, state);
    if (files.films.empty()) {
      // It may be the folder of a drive that isn't plugged in. `mFiles` keeps what that holds, and
      // is no longer what is shown.
      mState = OwnFolder::kNone;
    } else {
      mGone = vanishedFrom(files, knownFilms());
      mFiles = std::move(files);
      saveOwnFiles(mFiles, mMemory);
    }
  }
  mLookAgainAt = Clock::now() + std::max<Clock::duration>(kLookAgainAfter, kRestAfterLook * took);
}

std::vector<OwnFile> OwnCollection::Follower::knownFilms() const {
  std::vector<OwnFile> known = mFiles.films;
  known.insert(known.end(), mGone.begin(), mGone.end());
  return known;
}

// Shows what is known meanwhile.
void OwnCollection::Follower::read(OwnFiles& files) {
  const std::vector<OwnFile> known = knownFilms();
  auto nextShow = Clock::now() + kReadingTime;
  const auto showInTime = [&] {
    if (Clock::now() < nextShow || mIsStopped) return;
    show(files, OwnFolder::kSeen);
    saveOwnFiles(files, mMemory);
    letAllGo();
    nextShow = Clock::now() + kShowEach;
  };
  while (!identify(mFolder, known, files, [&] {
    noteAnswer();
    return mIsStopped || Clock::now() > nextShow;
  })) {
    if (mIsStopped) return;
    showInTime();
  }
  findFilmsOfDiscs(mFolder, files);
  noteAnswer();
  std::vector<OwnFile*> unread;
  for (OwnFile& file : files.films) {
    if (!file.isProbed) unread.push_back(&file);
  }
  // The home page begins with the newest, among which are downloads that can't be played yet.
  std::ranges::stable_sort(unread, std::greater(), &OwnFile::time);
  for (size_t first = 0; first < unread.size() && !mIsStopped; first += kBatch) {
    inParallel(std::min(kBatch, unread.size() - first), [&](size_t i) {
      if (mIsStopped) return;
      probe(mFolder, *unread[first + i]);
      noteAnswer();
    });
    showInTime();
  }
}

void OwnCollection::Follower::show(const OwnFiles& files, OwnFolder::State state) {
  mState = state;
  auto catalogue = std::make_shared<const Catalogue>(titlesOf(files, mFolder, mLanguage),
                                                     OwnFolder{mFolder, state});
  const std::scoped_lock lock(mLock);
  mCatalogue = std::move(catalogue);
}

OwnCollection::OwnCollection(const fs::path& folder, const fs::path& memory)
    : mFollower(
          std::make_shared<Follower>(folder.empty() ? fs::path() : fs::absolute(folder), memory)) {
  if (folder.empty()) return;
  std::thread([follower = mFollower] { follower->follow(); }).detach();
}

OwnCollection::~OwnCollection() { mFollower->stop(); }

std::shared_ptr<const Catalogue> OwnCollection::catalogue() { return mFollower->catalogue(); }

void OwnCollection::expectChanges() { mFollower->expectChanges(); }

bool OwnCollection::hangs() const { return mFollower->hangs(); }

}  // namespace service
