#pragma once

#include <QHash>
#include <QString>

#include <functional>
#include <future>

namespace QKeychain {
class Job;
}

// Tokens and passwords, kept in the desktop's keyring; without one they live in memory only.
// Main thread only. A call waits some seconds at most for the keyring, and runs no event loop.
class CredentialStore {
 public:
  static CredentialStore* sharedInstance();

  // The null text when there is none.
  QString secret(const QString& key);
  // The null text removes it.
  void setSecret(const QString& key, const QString& secret);

 private:
  // Gives the text that the job read, if it is in time.
  QString run(const QString& key, std::function<QKeychain::Job*()> makeJob);

  QHash<QString, QString> mKnown;
  std::future<QString> mLatestJob;  // valid while its answer is overdue
};
