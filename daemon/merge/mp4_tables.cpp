#include "daemon/merge/mp4_tables.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace mxget {
namespace {

using namespace box_size;

constexpr double kLeastShift = 0.001;  // seconds

// A box of version, flags, a count and that many entries.
int64_t table_size(size_t entries, int64_t width) {
  return kHeader + 8 + static_cast<int64_t>(entries) * width;
}

void add_to_runs(std::vector<tPair>& runs, int32_t value) {
  if (runs.empty() || runs.back().second != value) runs.push_back({0, value});
  ++runs.back().first;
}

// In the movie's time scale.
uint32_t movie_time(double seconds) {
  constexpr double kLongest = std::numeric_limits<uint32_t>::max();
  return static_cast<uint32_t>(std::clamp(seconds * kMovieTimescale + 0.5, 0.0, kLongest));
}

uint32_t movie_duration(const media_track& track) {
  if (track.samples.empty()) return 0;
  return movie_time(static_cast<float>(track.duration()) / static_cast<float>(track.timescale));
}

// The tables that both kinds of track have.
CStbl get_stbl(const media_track& track, int32_t chunk, bool wide) {
  const auto count = static_cast<int32_t>(track.samples.size());
  CStbl stbl;
  stbl.stsd = get_stsd(track);
  stbl.stts = get_stts(track);
  stbl.stsc = get_stsc(count, chunk);
  stbl.stsz = get_stsz(track.samples);
  stbl.stco = get_stco(track.samples, chunk, wide);
  stbl.size =
      kHeader + stbl.stsd.size + stbl.stts.size + stbl.stsc.size + stbl.stsz.size + stbl.stco.size;
  return stbl;
}

CTrak get_trak(const media_track& track, CStbl stbl, int64_t media_header_size) {
  CTrak trak;
  trak.duration = movie_duration(track);
  trak.mdia.minf.size = kHeader + media_header_size + kDinf + stbl.size;
  trak.mdia.minf.stbl = std::move(stbl);
  trak.mdia.size = kHeader + kMdhd + kHdlr + trak.mdia.minf.size;
  trak.size = kHeader + kTkhd + trak.mdia.size;
  return trak;
}

// Places the track in a film that begins at that second of its first slice.
void set_elst(CTrak& trak, const media_track& track, double film_start) {
  std::vector<CEdit>& edits = trak.elst.edits;
  const uint32_t wait = movie_time(track.start - film_start);
  if (wait > 0) edits.push_back({wait, -1});
  edits.push_back({trak.duration, std::max(0, track.first_time())});
  trak.duration += wait;
  trak.elst.size = kHeader + table_size(edits.size(), 12);
  trak.size += trak.elst.size;
}

}  // namespace

CStsd get_stsd(const media_track& track) {
  return {table_size(1, kHeader + std::ssize(track.entry)), track.codec, track.entry};
}

CStts get_stts(const media_track& track) {
  CStts stts;
  for (const CSample& sample : track.samples) add_to_runs(stts.runs, track.length_of(sample));
  stts.size = table_size(stts.runs.size(), 8);
  return stts;
}

CStss get_stss(const std::vector<CSample>& samples) {
  CStss stss;
  for (uint32_t i = 0; i < samples.size(); ++i) {
    if (samples[i].sync) stss.samples.push_back(i + 1);
  }
  stss.size = table_size(stss.samples.size(), 4);
  return stss;
}

CStsc get_stsc(int32_t sample_count, int32_t chunk) {
  const int32_t full_chunks = sample_count / chunk;
  CStsc stsc;
  if (full_chunks > 0) stsc.runs.push_back({1, chunk});
  if (sample_count % chunk != 0) stsc.runs.push_back({full_chunks + 1, sample_count % chunk});
  stsc.size = table_size(stsc.runs.size(), 12);
  return stsc;
}

CStsz get_stsz(const std::vector<CSample>& samples) {
  CStsz stsz;
  stsz.sizes.reserve(samples.size());
  for (const CSample& sample : samples) stsz.sizes.push_back(sample.size);
  stsz.size = table_size(samples.size(), 4) + 4;  // with the field for one common size
  return stsz;
}

CStco get_stco(const std::vector<CSample>& samples, int32_t chunk, bool wide) {
  CStco stco;
  stco.wide = wide;
  stco.chunks.resize((samples.size() + chunk - 1) / chunk);
  for (size_t i = 0; i < samples.size(); ++i) stco.chunks[i / chunk] += samples[i].size;
  stco.size = table_size(stco.chunks.size(), wide ? 8 : 4);
  return stco;
}

CCtts get_ctts(const std::vector<CSample>& samples) {
  CCtts ctts;
  for (const CSample& sample : samples) add_to_runs(ctts.runs, sample.composition_offset);
  ctts.size = table_size(ctts.runs.size(), 8);
  return ctts;
}

CStbl get_video_stbl(const CVideo& video, int32_t chunk, bool wide) {
  CStbl stbl = get_stbl(video, chunk, wide);
  stbl.stss = get_stss(video.samples);
  stbl.ctts = get_ctts(video.samples);
  stbl.size += stbl.stss.size + stbl.ctts.size;
  return stbl;
}

CStbl get_audio_stbl(const CAudio& audio, int32_t chunk, bool wide) {
  return get_stbl(audio, chunk, wide);
}

CTrak get_video_trak(const CVideo& video, int32_t chunk, bool wide) {
  CTrak trak = get_trak(video, get_video_stbl(video, chunk, wide), kVmhd);
  trak.width = video.width;
  trak.matrix = video.matrix;
  trak.height = video.height;
  return trak;
}

CTrak get_audio_trak(const CAudio& audio, int32_t chunk, bool wide) {
  return get_trak(audio, get_audio_stbl(audio, chunk, wide), kSmhd);
}

CMoov get_moov(const CVideo& video, const CAudio& audio, const chunk_order& order, bool wide) {
  CMoov moov;
  moov.video = get_video_trak(video, order.video_chunk, wide);
  if (!audio.samples.empty()) moov.audio = get_audio_trak(audio, order.audio_chunk, wide);
  // Only where the samples' own times would put picture and sound apart.
  if (moov.audio && std::abs(video.shift() - audio.shift()) > kLeastShift) {
    const double start = std::min(video.start, audio.start);
    set_elst(*moov.video, video, start);
    set_elst(*moov.audio, audio, start);
  }
  moov.box_size = kHeader + kMvhd + kIods + moov.video->size + (moov.audio ? moov.audio->size : 0);
  return moov;
}

uint64_t modify_stco(CMoov& moov, chunk_order order, uint64_t start) {
  uint64_t position = start + (moov.video->mdia.minf.stbl.stco.wide ? kWideHeader : kHeader);
  while (const auto chunk = order.next()) {
    CStco& stco = (chunk->video ? moov.video : moov.audio)->mdia.minf.stbl.stco;
    const int32_t number = chunk->first / (chunk->video ? order.video_chunk : order.audio_chunk);
    const uint64_t size = std::exchange(stco.chunks[number], position);
    position += size;
  }
  return position - start;
}

}  // namespace mxget
