#pragma once

#include <functional>
#include <memory>
#include <string>

// The address of a stream that may expire while it plays, offered by the player that can ask for
// another. A reader whose server refuses it waits for that, and what it has in store plays on.
class RenewableAddress {
 public:
  // `ask` runs on a reader's thread, and only passes the wish on. A call of renew answers it.
  RenewableAddress(std::string url, std::function<void()> ask);
  // Whoever still waits learns that there is no other.
  ~RenewableAddress();

  // From now on the stream has this one; an empty one says that there is none.
  void renew(const std::string& url);
  std::string url() const;

 private:
  friend class StreamAddress;
  struct Offer;
  struct Offers;

  const std::shared_ptr<Offer> mOffer;
};

// The address of a stream, as its reader sees it. One thread.
class StreamAddress {
 public:
  enum Outcome {
    kStays,    // nobody can renew it, or that would not help, or the wait was interrupted
    kRenewed,  // it is another one now
    kExpired,  // there is no other
  };

  explicit StreamAddress(std::string url) : mUrl(std::move(url)) {}

  const std::string& url() const { return mUrl; }
  // Something was loaded by it.
  void serve() { mHasServed = true; }
  // Its server has refused it. After an interrupted wait, the next call goes on with that.
  Outcome refuse(const std::function<bool()>& isInterrupted);

 private:
  bool ask();

  std::string mUrl;
  bool mHasServed = true;                           // since it was asked for
  std::shared_ptr<RenewableAddress::Offer> mAsked;  // while its answer is awaited
  int mAnswersBefore = 0;
};
