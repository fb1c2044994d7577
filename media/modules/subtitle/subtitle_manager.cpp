/*
 * Passes playback operations on to a list of subtitle units, which do the work. AddSubtitleSource
 * extends the list, and the operations that follow go through ForEach, which walks over a copy, so
 * the lock is held just while the list is read or extended and never while a unit works. Pausing
 * and removal raise the environment's interrupt flag around their pass, so that a live sourcer
 * that waits for its server does not hold them up.
 */
#include "media/modules/subtitle/subtitle_manager.h"

#include "common/osal/zud_log.h"
#include "media/modules/subtitle/subtitle_unit.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = kSubtitleManagerTag;
// The main consumer needs this long to set the clock by which subtitles are judged.
constexpr std::chrono::milliseconds kClockSettles{300};

// While it lives, live sourcers give up the reads in which they wait.
class SubtitleInterrupt {
 public:
  explicit SubtitleInterrupt(ZudGeneralConfig* config) : mEnv(*Query<IConfigEnvContext>(config)) {
    Set(true);
  }
  ~SubtitleInterrupt() { Set(false); }

 private:
  // Reads the flag back for the log, so the line shows what the environment holds and not what was
  // asked for.
  void Set(bool raised) {
    mEnv.SetSubtitleInterrupt(raised);
    ZudLogPrint(LOG_INFO, kTag, "QuerySubtitleInterrupt(%d)", mEnv.GetSubtitleInterrupt());
  }

  IConfigEnvContext& mEnv;
};
}  // namespace

void RegisterSubtitles() { RegisterSubtitleManager(CManagerSubtitle::Create); }

Owned<IManagerSubtitle> CManagerSubtitle::Create(IMsgSink* engine, ZudGeneralConfig* config) {
  return Owned<IManagerSubtitle>(new CManagerSubtitle(engine, config));
}

CManagerSubtitle::CManagerSubtitle(IMsgSink* engine, ZudGeneralConfig* config)
    : mpEngine(engine), mpConfig(config) {}

CManagerSubtitle::~CManagerSubtitle() = default;

void CManagerSubtitle::Delete() {
  RemoveSubtitlePipeline();  // no module may outlive the unit that it reports to
  CObject::Delete();
}

// The copies hold strong references, so a unit stays alive for the whole pass of its caller.
std::vector<sp<CManagerSubtitleUnit>> CManagerSubtitle::Units() const {
  const std::scoped_lock lock(mLock);
  return mUnits;
}

// std::invoke takes a member function of the unit as well as a lambda. The arguments are not
// forwarded, since the next unit needs them again. An empty list gives ME_OK too.
template <class Operation, class... Arguments>
int32_t CManagerSubtitle::ForEach(Operation operation, const Arguments&... arguments) {
  for (const sp<Unit>& unit : Units()) std::invoke(operation, *unit, arguments...);
  return ME_OK;
}

int32_t CManagerSubtitle::GetUnitCount() const { return static_cast<int32_t>(Units().size()); }

int32_t CManagerSubtitle::AddSubtitleSource(const char* path, int32_t id) {
  if (!path) {
    ZudLogPrint(LOG_ERROR, kTag, "subtitle file is null");
    return ME_BAD_PARAM;
  }
  sp<Unit> unit = Unit::Create(mpEngine, mpConfig);
  if (!unit) return ME_NOT_CONSTRUCTED;
  // The unit joins the list only after it has accepted the file, so a failed call leaves the count
  // as it was.
  if (const int32_t error = unit->AcceptExtraSubtitleFile(path)) return error;
  unit->SetTrackIndex(id);
  const std::scoped_lock lock(mLock);
  mUnits.push_back(std::move(unit));
  return ME_OK;
}

int32_t CManagerSubtitle::DriveSubtitlePipeline() { return ForEach(&Unit::DriveSubtitlePipeline); }

int32_t CManagerSubtitle::StartSubtitlePipeline() { return ForEach(&Unit::StartSubtitlePipeline); }

int32_t CManagerSubtitle::BeginSubtitlePlayback(int64_t) {
  // One wait serves all units, and a film without subtitles starts without it.
  if (GetUnitCount() > 0) CThread::Sleep(kClockSettles);
  return ForEach(&Unit::BeginSubtitlePlayback);
}

int32_t CManagerSubtitle::PauseSubtitlePipeline() {
  ZudLogPrint(LOG_INFO, kTag, "CManagerSubtitle::PauseSubtitlePipeline start");
  {
    // The block ends the interrupt before the method returns; reads after a resume would otherwise
    // be given up as well.
    const SubtitleInterrupt interrupt(mpConfig);
    ForEach(&Unit::PauseSubtitlePipeline);
  }
  ZudLogPrint(LOG_INFO, kTag, "CManagerSubtitle::PauseSubtitlePipeline end");
  return ME_OK;
}

int32_t CManagerSubtitle::ResumeSubtitlePipeline() {
  return ForEach(&Unit::ResumeSubtitlePipeline);
}

int32_t CManagerSubtitle::FlushSubtitlePipeline() { return ForEach(&Unit::FlushSubtitlePipeline); }

int32_t CManagerSubtitle::RefreshSubtitlePipeline() {
  return ForEach(&Unit::RefreshSubtitlePipeline);
}

int32_t CManagerSubtitle::SeekSubtitlePipeline(int64_t target) {
  ZudLogPrint(LOG_INFO, kTag, "CManagerSubtitle::SeekSubtitlePipeline start, target(%ld)", target);
  ForEach(&Unit::SeekSubtitlePipeline, target);
  ZudLogPrint(LOG_INFO, kTag, "CManagerSubtitle::SeekSubtitlePipeline end");
  return ME_OK;
}

int32_t CManagerSubtitle::OffsetSubtitleShifting(int64_t offset) {
  return ForEach(&Unit::OffsetSubtitleShifting, offset);
}

int32_t CManagerSubtitle::SelectSubtitleTrack(const SCmd& cmd) {
  return ForEach(&Unit::SelectSubtitleTrack, cmd);
}

int32_t CManagerSubtitle::RemoveSelectedSubtitleTrack(const SCmd& cmd) {
  return ForEach(&Unit::RemoveSelectedSubtitleTrack, cmd);
}

// The units stay in the list, so Delete comes to them again after an explicit call, and a unit has
// to bear a second removal.
int32_t CManagerSubtitle::RemoveSubtitlePipeline() {
  if (GetUnitCount() == 0) return ME_OK;
  const SubtitleInterrupt interrupt(mpConfig);
  return ForEach(&Unit::RemoveSubtitlePipeline);
}

int32_t CManagerSubtitle::SwitchSubtitle(int32_t on) { return ForEach(&Unit::SwitchSubtitle, on); }

int32_t CManagerSubtitle::SetSubtitleStyle(int32_t reset, const SubtitleStyle* style) {
  return ForEach(&Unit::SetSubtitleStyle, reset, style);
}

// Every unit with this index changes its file. An index that no unit has still gives ME_OK, and so
// does a file that a unit refuses.
int32_t CManagerSubtitle::LoadSubtitleUrl(int32_t id, const char* url) {
  return ForEach([&](Unit& unit) {
    if (unit.GetTrackIndex() == id) unit.LoadSubtitleUrl(url);
  });
}
