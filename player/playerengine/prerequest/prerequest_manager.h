#pragma once

#include <QDateTime>
#include <QTimer>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>

#include "player/playerengine/playinfo/play_service.h"

class MXEMirvoPlayModel;

// Gets ready what the viewer is likely to play next, for whichever engine plays it: its play
// information, and the beginning of its film in the network cache. The film on screen always has
// the line first. It also knows when the viewer asked for the present play. Main thread only.
class MXEPrerequestManager {
 public:
  // What a play asks for, and who is watching.
  struct Wish {
    HLPPlayService::Query query;
    QString quality;
    QString langcode;
    QString viewer = {};
    bool isVipUser = false;

    bool operator==(const Wish&) const = default;
  };
  using Receiver = std::function<void(const PlayInfoExchange&)>;

  // What a play need not ask for.
  struct Prepared {
    QList<PlayInfoExchange> answers = {};  // in the order in which the play asks for them
    // While the first of them is under way: where it goes, and how to cancel it.
    std::shared_ptr<Receiver> receiver = {};
    http::Operation request = {};

    bool isEmpty() const { return answers.isEmpty() && !receiver; }
  };

  // The addresses in an answer expire.
  static inline std::chrono::milliseconds longestAge = std::chrono::minutes(5);

  static MXEPrerequestManager* sharedManager();

  // In place of another one. The film begins at `from`, in seconds.
  void prepare(const Wish& wish, double from);
  // Until it is free nothing is fetched, and what was begun is given up.
  void setLineIsFree(bool isFree);
  void cancel();
  // For the play that begins, which ends the preparation. Nothing when there was none, and an
  // empty one when the play has to ask anew.
  std::optional<Prepared> take(const Wish& wish);

  // In milliseconds; 0 for a play that was not prepared.
  double durationBetweenRequestToPlayApi() const { return mRequestToPlayMs; }
  // No other durations are measured.
  QVariantMap durationStringStatisticsInfo() const { return {}; }
  void cleanDurationStatisticsInfo() { playClickDate = commonPlayDate = {}; }

  QDateTime playClickDate;
  QDateTime commonPlayDate;

 private:
  struct Preparation {
    Wish wish;
    QString langcode = {};  // by its code
    double from = 0;
    int64_t beganMs = 0;
    bool isAsking = false;
    bool isRefused = false;  // the play will tell the viewer why
    http::Operation request = {};
    std::shared_ptr<Receiver> receiver = {};  // of its answer
    QList<PlayInfoExchange> answers = {};
    std::shared_ptr<MXEMirvoPlayModel> model = {};  // of the answer that will be played
    std::optional<int64_t> preload = {};            // its index, or a code below 0
  };

  MXEPrerequestManager();

  bool isFresh() const;
  void goOn();
  void ask(const HLPPlayService::Query& query);
  void takeAnswer(const PlayInfoExchange& exchange);
  void preload();
  void releaseLine();

  std::optional<Preparation> mNext;
  bool mLineIsFree = false;
  double mRequestToPlayMs = 0;
  QTimer mExpiry;
};
