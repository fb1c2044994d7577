#pragma once

#include <QHash>
#include <QObject>
#include <QSet>
#include <QStringList>

#include <functional>
#include <future>

// Tokens and passwords, kept in the desktop's keyring. Without one, or once it has refused, they
// live in memory only.
// Main thread only. No call but finishChanges() waits for the keyring, which may be locked for as
// long as the user likes.
class CredentialStore : public QObject {
  Q_OBJECT

 public:
  static CredentialStore* sharedInstance();

  // Reads the secrets, and calls from the event loop once the keyring has answered for all of them
  // or turned out to be missing. No call comes when the context dies first.
  void whenKnown(const QStringList& keys, QObject* context, std::function<void()> known);
  // The null text when there is none, and also until it is known.
  QString secret(const QString& key) const { return mKnown.value(key); }
  // The null text removes it. It is known from now on.
  void setSecret(const QString& key, const QString& secret);
  // Calls from the event loop once the keyring has answered to all changes so far.
  static void whenChangesEnd(std::function<void(bool areKept)> ended);
  // For the application's end: gives the changes that are still on their way some seconds.
  void finishChanges();

 signals:
  void knowsMore();

 private:
  void read(const QString& key);
  void takeAnswer(const QString& key, const QString& secret);

  QHash<QString, QString> mKnown;
  QSet<QString> mAsked;
  std::future<void> mLatestChange;
};
