// What a core player's error means, by the item that it plays.

#include <algorithm>

#include "player/session/controller/messages/core_codes.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"

namespace MirvoPlayerNS {
namespace {

// The order matters: the families from kOpen to kAudioOutput serve as column numbers in
// kErrorMessages, while the later ones have no column and are handled on their own. A new family
// with a message has to go before kSeek, with a new column in each row.
enum Family {
  kOpen,
  kPrepare,
  kPlay,
  kDecode,
  kRender,
  kAudioOutput,
  kSeek,
  kNetwork,
  kHardware,
  kNoError
};

// Neighbouring numbers can belong to different families: 13000 is a decoding error, but 13010 a
// playing error. Whatever is not listed is an open error if isOpenError says so, and otherwise no
// error at all.
Family familyOf(int extra) {
  switch (extra) {
    case 11020:
    case 11021:
    case 11030:
    case 11060:
    case 11090:
    case 11110:
    case 11130:
    case 11140:
    case 11300:
      return kPrepare;
    case 11160:
    case 13010:
      return kPlay;
    case ERRCODE_AUDIODECOD_ERR:
    case kErrorVideoDecode:
      return kDecode;
    case 12000:
    case 12010:
      return kSeek;
    case kErrorNetwork:
    case kEndedTooEarly:
      return kNetwork;
    case 15001:
    case 15501:
    case 15502:
      return kRender;
    case ERRCODE_AUDIO_OPENSL_INIT_ERR:
    case ERRCODE_AUDIO_AUDIOTRACK_INIT_ERR:
      return kAudioOutput;
    case 16001:
    case 16002:
      return kHardware;
    default:
      return isOpenError(extra) ? kOpen : kNoError;
  }
}

// The notification for the families up to kAudioOutput. The first row serves all other kinds.
constexpr struct {
  int kind;
  const char* name;
  // One column for each Family value, in the order of the enum. A failure to prepare has the value
  // 1, so for a movie it finds MEDIA_INFO_PREPARE_ERROR and for an advertisement in the middle
  // MEDIA_INFO_MID_AD_ERROR.
  int message[kAudioOutput + 1];
} kErrorMessages[] = {
    {kItemNone,
     "default",
     {MEDIA_INFO_DATA_SOURCE_ERROR, MEDIA_INFO_PREPARE_ERROR, MEDIA_INFO_PLAYERROR,
      MEDIA_INFO_PLAYERROR, MEDIA_INFO_RENDER_ERROR, MEDIA_INFO_AUDIO_OUTPUT_ERROR}},
    {kItemSwitchTarget,
     "Switch",
     {MEDIA_INFO_SWITCH_FAILED, MEDIA_INFO_SWITCH_FAILED, MEDIA_INFO_SWITCH_FAILED,
      MEDIA_INFO_SWITCH_FAILED, MEDIA_INFO_SWITCH_FAILED, MEDIA_INFO_SWITCH_FAILED}},
    {kItemPreAd,
     "PREAD",
     {MEDIA_INFO_PRE_AD_ERROR, MEDIA_INFO_PRE_AD_ERROR, MEDIA_INFO_PRE_AD_ERROR,
      MEDIA_INFO_PRE_AD_ERROR, MEDIA_INFO_PRE_AD_ERROR, MEDIA_INFO_PRE_AD_ERROR}},
    {kItemPreVipAd,
     "default",
     {MEDIA_INFO_DATA_SOURCE_ERROR, MEDIA_INFO_PREPARE_ERROR, MEDIA_INFO_PRE_VIP_AD_ERROR,
      MEDIA_INFO_PLAYERROR, MEDIA_INFO_RENDER_ERROR, MEDIA_INFO_AUDIO_OUTPUT_ERROR}},
    {kItemMidAd,
     "MIDAD",
     {MEDIA_INFO_MID_AD_DATA_ERROR, MEDIA_INFO_MID_AD_ERROR, MEDIA_INFO_MID_AD_ERROR,
      MEDIA_INFO_MID_AD_ERROR, MEDIA_INFO_MID_AD_ERROR, MEDIA_INFO_MID_AD_ERROR}},
    {kItemPostAd,
     "POSTAD",
     {MEDIA_INFO_DATA_SOURCE_ERROR, MEDIA_INFO_POST_AD_ERROR, MEDIA_INFO_POST_AD_ERROR,
      MEDIA_INFO_POST_AD_ERROR, MEDIA_INFO_POST_AD_ERROR, MEDIA_INFO_POST_AD_ERROR}},
    {kItemPostVipAd,
     "default",
     {MEDIA_INFO_DATA_SOURCE_ERROR, MEDIA_INFO_PREPARE_ERROR, MEDIA_INFO_POST_VIP_AD_ERROR,
      MEDIA_INFO_PLAYERROR, MEDIA_INFO_RENDER_ERROR, MEDIA_INFO_AUDIO_OUTPUT_ERROR}},
};

// A backup advertisement has the kind of the one that it replaces, and so its messages.
const auto& rowOf(int kind) {
  const auto* row =
      std::ranges::find_if(kErrorMessages, [kind](auto& r) { return r.kind == kind; });
  // A kind without a row of its own falls back to the first row, so the caller can use the result
  // unchecked. The reference stays valid because the table is a constant at namespace scope.
  return row == std::end(kErrorMessages) ? kErrorMessages[0] : *row;
}

// Takes the slice lengths off one by one until the rest fits. With lengths 10, 20 and 30, second
// 35 leaves 25, then 5, and the answer is 5.
int64_t secondsIntoSlice(int64_t seconds, const std::vector<int32_t>& durations) {
  if (seconds < 1) return 0;
  for (const int32_t duration : durations) {
    // A position exactly on a boundary counts as the start of the next slice: with lengths 10 and
    // 20, second 30 gives 0 and not 20.
    if (duration >= seconds) return duration == seconds ? 0 : seconds;
    seconds -= duration;
  }
  // Past the last slice the remainder is returned, and without any lengths the position itself.
  return seconds;
}

// A live stream has no record in the cache; this is one in the same form.
std::string liveOpenContext(const std::string& url, const Para& para) {
  // With ext3 of 1 and ext4 of -5 the text is "50501;3;1;", the address, "&error_code=-5" and the
  // fixed tail.
  return "50501;3;" + reportValue(para.ext3) + ";" + url + "&error_code=" + reportValue(para.ext4) +
         ";50501;0;0;0;0;0;0;0";
}

}  // namespace

// Sorts the error into a family and then decides between three outcomes: the player is given up
// and the application told, the error is merely reported, or a path of its own takes over. The
// message is prepared beforehand from the kind of item that the player plays.
void MirvoPlayer::processError(const Para& para) {
  const int id = para.ext1;
  const int extra = para.ext2;
  const Family family = familyOf(extra);
  // The bound keeps families without a column from reading past the end of the row; they get -1
  // and do not use this message. ext1 carries the core's own code along.
  Para message{.msg = family <= kAudioOutput ? rowOf(kindOf(id)).message[family] : -1,
               .ext1 = extra};
  // Once the session has failed, or has no movie, further open, prepare and decoding errors are
  // logged but change nothing.
  const bool tooLate = mState == MIRVOPLAYER_STATE_ERROR || mMovieId == -1;
  switch (family) {
    case kOpen:
      logTagged(
          "MVPlayerERROR: recieve ERRCODE_UP_OPENINPUTFORMAT_ERR msg, id:%d, extra:%d, index:%d, "
          "state:%d",
          id, extra, para.ext3, mState);
      if (!tooLate) processOpenError(para, message);
      return;
    case kPrepare:
      logTagged("MVPlayerERROR: sending MEDIA_INFO_PREPARE_ERROR msg, id:%d, suberr %d, state:%d",
                id, extra, mState);
      // Only a switch target gets the extra text, because its message is the same for each family
      // and would not tell what went wrong.
      if (message.msg == MEDIA_INFO_SWITCH_FAILED) {
        message.str = ReportText().add("isSuccess=", 0).add("errorCode=", extra).str();
      }
      if (!tooLate) failPlayer(id, message);
      return;
    case kPlay:
      logTagged("MVPlayerERROR: sending MEDIA_INFO_PLAYERROR msg, id:%d, suberr %d", id, extra);
      // The player is kept here, as it is for audio output errors; rendering and decoding errors
      // give it up.
      return reportError(id, message);
    case kDecode:
      logTagged("MVPlayerERROR: sending MEDIA_INFO_PLAYERROR msg, id:%d, suberr %d, state:%d", id,
                extra, mState);
      if (tooLate) return;
      if (id == mMovieId) {
        logInfo("ERRCODE_AUDIODECOD_ERR happen, index %d", para.ext3);
        mStart.mFailedPlayerId = id;
      }
      return failPlayer(id, message);
    case kRender:
      logTagged("MVPlayerERROR: [REZURE]:sending render error msg(%d)", extra);
      return failPlayer(id, message);
    case kAudioOutput:
      logTagged(extra == ERRCODE_AUDIO_OPENSL_INIT_ERR
                    ? "MVPlayerERROR: sending ERRCODE_AUDIO_OPENSL_INIT_ERR msg"
                    : "MVPlayerERROR: sending ERRCODE_AUDIO_AUDIOTRACK_INIT_ERR msg");
      return reportError(id, message);
    case kSeek:
      logTagged("MVPlayerERROR: sending MEDIA_INFO_SEEK_ERROR msg, id:%d, suberr %d", id, extra);
      return post(MEDIA_INFO_SEEK_ERROR, extra);
    case kNetwork:
      // Only an earlier failure holds this one back. A missing movie does not, unlike in the
      // families that ask tooLate.
      if (mState != MIRVOPLAYER_STATE_ERROR) processNetError(para);
      return;
    case kHardware:
      logTagged("MVPlayerERROR: sending MEDIA_INFO_HW_DECODE_ERROR msg, extra:%d, ", extra);
      return post(MEDIA_INFO_HW_DECODE_ERROR, extra);
    case kNoError:
      return processOtherError(para);
  }
}

void MirvoPlayer::processOtherError(const Para& para) {
  const int id = para.ext1;
  if (para.ext2 == kInfoHttpError) {
    logTagged("MVPlayerERROR: get 30000(%d), id:%d, state:%d", para.ext3, id, mState);
    // This code is passed on as an event with its detail, and whatever follows is up to
    // handleEvent. No player is given up here.
    handleEvent({id, MEDIA_EVENT_INFO_EXTEND, kInfoHttpError, para.ext3});
  } else if (para.ext2 == ERRCODE_VIDEO_CODEC_CHANGED_ERR) {
    logTagged("MVPlayerERROR: ERRCODE_VIDEO_CODEC_CHANGED_ERR received, id:%d", id);
    // giveUpPlayer answers false for the first slice, and then the application hears nothing
    // because the movie takes over. Codes that match neither branch end here without effect.
    if (giveUpPlayer(id, MEDIA_INFO_DATA_SOURCE_ERROR))
      tell(MEDIA_INFO_DATA_SOURCE_ERROR, para.ext2, 0);
  }
}

void MirvoPlayer::processOpenError(const Para& para, Para message) {
  const int id = para.ext1;
  // Recorded before the claim below, so the failed player is known even when the failure was
  // announced earlier.
  mStart.mFailedPlayerId = id;
  // An open failure is announced once. If the claim is refused the player is still given up, but
  // with -1 in place of a message and nothing posted.
  if (!claimOpenFailure(id)) {
    logTagged("MVPlayerERROR: Has sent 30010 msg, not send this 11010 msg, id:%d", id);
    giveUpPlayer(id, -1);
    return;
  }
  logTagged("MVPlayerERROR: sending ERRCODE_UP_OPENINPUTFORMAT_ERR msg");
  const Item* item = getPlaylistItemByID(id);
  const bool isFilm = id == mMovieId || id == mFirstSliceId;
  if (isFilm) {
    logInfo("MirvoPlayer::zudMsgProcess %s id %d what %d, isAlive ? %s",
            id == mMovieId ? "Movie" : "FirstSlice", id, message.msg,
            boolText(item->liveType != 0));
  } else {
    logInfo("MirvoPlayer::zudMsgProcess %s id %d what %d", rowOf(kindOf(id)).name, id, message.msg);
  }
  message.ext2 = 0;
  // The item is looked into only for the film or its first slice; for other players it is never
  // dereferenced, so isFilm has to stay in front.
  if (isFilm && item->liveType != 0) {
    message.str = liveOpenContext(item->url, para);
    logTagged("MVPlayerERROR: for alive, tpContext: %s", message.str.c_str());
  } else {
    // Read before failPlayer gives the player up, while its trace can still be asked for by id.
    message.str = traceContext(id, kKeyTraceAtPrepare);
    logTagged("MVPlayerERROR: tpContext: %s", message.str.c_str());
  }
  failPlayer(id, message);
}

void MirvoPlayer::processNetError(const Para& para) {
  const int id = para.ext1;
  logTagged("MVPlayerERROR: MEDIA_INFO_PLAYING_NET_ERROR extra:%d info:%d, id:%d, state:%d",
            para.ext2, para.ext3, id, mState);
  mStart.mFailedPlayerId = id;
  const int index = mReports.mCdnIpSliceIndex;
  // The address is looked up by the index that readCdnIp stored last. If that index lies outside
  // the list, the field is left empty.
  const auto slices = PlaylistParser::sliceUrls(mMoviePlayItem.url);
  // The fields have no names, so their order is the format: detail, slice index, seconds into the
  // slice, address. A last position of 35000 with slice lengths 10, 20 and 30 gives 5 as the third
  // field.
  const std::string place =
      ReportText()
          .add("", para.ext3)
          .add("", index)
          .add("", secondsIntoSlice(mPosition.mLastPosition / 1000, mMoviePlayItem.durations))
          .add("", index >= 0 && index < std::ssize(slices) ? slices[index] : "")
          .unclosed();
  logInfo("14000 error message: %s", place.c_str());
  failPlayer(id, {.msg = MEDIA_INFO_PLAYING_NET_ERROR, .ext1 = para.ext2, .str = place});
}

// An error that the player survives.
void MirvoPlayer::reportError(int id, const Para& message) {
  // A backup advertisement does not get to go on even after such an error; the interrupted one is
  // resumed before the message goes out.
  if (id == mBackupADPlayItem.playerid) resumeInterruptedAd();
  postMsg(message);
}

void MirvoPlayer::failPlayer(int id, const Para& message) {
  // The state changes first and the message follows, so whoever reacts to it already finds the
  // session in its new state. A failing first slice posts nothing.
  if (giveUpPlayer(id, message.msg)) postMsg(message);
}

// Only the failure of the movie or of what is on screen is the session's. Answers whether the
// application is to hear `message`.
bool MirvoPlayer::giveUpPlayer(int id, int message) {
  if (id == mFirstSliceId) {
    logInfo("first slice source err!!");
    logInfo("first slice source err, switch to movie.");
    abandonFirstSlice();
    return false;
  }
  if (id == mSwitchPlayItem.playerid) {
    // The flag is false when the caller's own message already says that the switch failed. It is
    // true for others, such as a network error or the -1 of an open failure announced before.
    failSwitch(message != MEDIA_INFO_SWITCH_FAILED);
  } else if (id == mBackupADPlayItem.playerid) {
    // Resuming the interrupted advertisement replaces the error state, so a failed backup does not
    // end the session.
    resumeInterruptedAd();
  } else if (id == mCurPlayerId || id == mMovieId) {
    mState = MIRVOPLAYER_STATE_ERROR;
  }
  // A failed player that is neither shown nor the movie, such as a preloaded one, leaves mState
  // alone, yet its message is still sent.
  return true;
}

}  // namespace MirvoPlayerNS
