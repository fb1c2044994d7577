#pragma once

#include <vector>

#include "media/streams/input/input_driver.h"

namespace streams {

// Which of the film's streams each stream of the present slice is. Slices may order theirs
// differently, lack some, or show them only in passing.
class SliceStreams {
 public:
  // The film gets all its streams from here.
  explicit SliceStreams(AVFormatContext& film) : mFilm(film) {}

  // Whether other slices may have tracks that this one doesn't tell. They are looked at only then,
  // as each costs the viewer time.
  static bool MayLackSome(const AVFormatContext& slice);

  // Adds to the film those that it lacks, and describes the others as they are here. 0 or
  // AVERROR(ENOMEM).
  int Learn(const AVFormatContext& slice);

  // From here on the questions are about another slice.
  void Enter() { mPairs.clear(); }
  // These two answer null when there is none.
  AVStream* InFilm(const AVFormatContext& slice, int stream);
  AVStream* InSlice(const AVFormatContext& slice, const AVStream& ofFilm);

 private:
  struct Origin {
    int id;  // that the stream has in its slice
    bool isProgramStream;
  };

  int Likeness(const AVFormatContext& slice, const AVStream& stream, const AVStream& ofFilm) const;
  void PairStreams(const AVFormatContext& slice);

  AVFormatContext& mFilm;
  std::vector<Origin> mOrigins;   // of the film's streams
  std::vector<AVStream*> mPairs;  // the film's, by the number of the slice's
};

}  // namespace streams
