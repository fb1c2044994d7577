#include "media/streams/slices/slice_streams.h"

#include <algorithm>
#include <string_view>

namespace streams {
namespace {

// The files of a DVD: each track has an id of its own, and is told by its first packet only.
bool IsProgramStream(const AVFormatContext& slice) {
  return slice.iformat->name == std::string_view("mpeg");
}

std::string_view LanguageOf(const AVStream& stream) {
  const AVDictionaryEntry* const entry = av_dict_get(stream.metadata, "language", nullptr, 0);
  return entry ? entry->value : "";
}

constexpr int kSame = 3, kAsGoodAsAny = 1;
}  // namespace

// The files of discs are MPEG streams. What a service cuts into slices has one sound.
bool SliceStreams::MayLackSome(const AVFormatContext& slice) {
  const auto count = [&](AVMediaType type) {
    return std::ranges::count_if(StreamsOf(slice), [=](const AVStream* stream) {
      return stream->codecpar->codec_type == type;
    });
  };
  return std::string_view(slice.iformat->name).starts_with("mpeg") ||
         count(AVMEDIA_TYPE_AUDIO) != 1 || count(AVMEDIA_TYPE_SUBTITLE) > 0;
}

int SliceStreams::Learn(const AVFormatContext& slice) {
  Enter();
  for (const AVStream* model : StreamsOf(slice)) {
    if (AVStream* const known = InFilm(slice, model->index)) {
      if (const int error = avcodec_parameters_copy(known->codecpar, model->codecpar)) return error;
    } else {
      AVStream* const added = AddStreamLike(mFilm, *model);
      if (!added) return AVERROR(ENOMEM);
      mOrigins.push_back({model->id, IsProgramStream(slice)});
      mPairs[model->index] = added;
    }
  }
  return 0;
}

AVStream* SliceStreams::InFilm(const AVFormatContext& slice, int stream) {
  if (mPairs.size() < slice.nb_streams) PairStreams(slice);
  return mPairs[stream];
}

AVStream* SliceStreams::InSlice(const AVFormatContext& slice, const AVStream& ofFilm) {
  if (mPairs.size() < slice.nb_streams) PairStreams(slice);
  const auto found = std::ranges::find(mPairs, &ofFilm);
  return found == mPairs.end() ? nullptr : slice.streams[found - mPairs.begin()];
}

// 0 for two that can't be one track.
int SliceStreams::Likeness(const AVFormatContext& slice, const AVStream& stream,
                           const AVStream& ofFilm) const {
  if (stream.codecpar->codec_type != ofFilm.codecpar->codec_type) return 0;
  const Origin& origin = mOrigins[ofFilm.index];
  const bool hasItsId = stream.id == origin.id;
  if (origin.isProgramStream && IsProgramStream(slice)) return hasItsId ? kSame : 0;
  if (LanguageOf(stream) != LanguageOf(ofFilm)) return kAsGoodAsAny;
  return hasItsId ? kSame : kSame - 1;
}

// The surest pairs first, so that no track takes another's place.
void SliceStreams::PairStreams(const AVFormatContext& slice) {
  const size_t known = mPairs.size();
  mPairs.resize(slice.nb_streams);
  for (int likeness = kSame; likeness >= kAsGoodAsAny; --likeness) {
    for (size_t i = known; i < mPairs.size(); ++i) {
      if (mPairs[i]) continue;
      const auto found = std::ranges::find_if(StreamsOf(mFilm), [&](AVStream* ofFilm) {
        return std::ranges::count(mPairs, ofFilm) == 0 &&
               Likeness(slice, *slice.streams[i], *ofFilm) == likeness;
      });
      if (found != StreamsOf(mFilm).end()) mPairs[i] = *found;
    }
  }
}

}  // namespace streams
