#include "daemon/merge/mp4_tables.h"

#include <utility>

namespace mxget {
namespace {

using namespace box_size;

// A box of version, flags, a count and that many entries.
int64_t table_size(size_t entries, int64_t width) {
  return kHeader + 8 + static_cast<int64_t>(entries) * width;
}

void add_to_runs(std::vector<tPair>& runs, int32_t value) {
  if (runs.empty() || runs.back().second != value) runs.push_back({0, value});
  ++runs.back().first;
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

CTrak get_trak(CStbl stbl, int64_t media_header_size) {
  CTrak trak;
  trak.mdia.minf.size = kHeader + media_header_size + kDinf + stbl.size;
  trak.mdia.minf.stbl = std::move(stbl);
  trak.mdia.size = kHeader + kMdhd + kHdlr + trak.mdia.minf.size;
  trak.size = kHeader + kTkhd + trak.mdia.size;
  return trak;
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
  CTrak trak = get_trak(get_video_stbl(video, chunk, wide), kVmhd);
  trak.width = video.width;
  trak.height = video.height;
  return trak;
}

CTrak get_audio_trak(const CAudio& audio, int32_t chunk, bool wide) {
  return get_trak(get_audio_stbl(audio, chunk, wide), kSmhd);
}

CMoov get_moov(const CVideo& video, const CAudio& audio, const chunk_order& order, bool wide) {
  CMoov moov;
  moov.video = get_video_trak(video, order.video_chunk, wide);
  if (!audio.samples.empty()) moov.audio = get_audio_trak(audio, order.audio_chunk, wide);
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
