#pragma once

#include <QVariant>

#include <chrono>
#include <functional>
#include <optional>

#include "sdk/http/http_client.h"

// One request for play information, and what became of it.
struct PlayInfoExchange {
  QString vid;            // the id that was asked for
  http::Request request;  // its URL holds secrets
  http::Response response;
  QVariantMap data;  // the answer's data object
  std::optional<http::Error> error;
  int refusal = 0;  // below 0 when the service will not play it
  int64_t milliseconds = 0;

  bool succeeded() const { return !error && refusal == 0; }
};

// Asks the service what to play. Main thread only.
struct HLPPlayService {
  struct Query {
    QString id = {};
    QString sequence = {};  // unless null, the id is a show's
    QString password = {};

    bool operator==(const Query&) const = default;
  };

  // Of an answer that is not JSON, or says nothing.
  static constexpr int kCannotParseResponse = -1017;
  static inline std::chrono::milliseconds longestSilence = std::chrono::seconds(15);

  // `done` runs once, later, unless the operation is cancelled.
  static http::Operation request(const Query& query, std::function<void(PlayInfoExchange)> done);

  // Fills `data`, `refusal` and `error` from a decoded answer.
  static void readAnswer(const QVariant& answer, PlayInfoExchange& exchange);
};
