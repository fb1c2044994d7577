/*
 * Runs the store against a made-up keyring on a private message bus. The test starts the bus,
 * leads the process to it by its environment variable and registers the keyring under the name of
 * the desktop's secret service. It then reads and changes secrets, and counts how often the user
 * would have been asked.
 */
#include "app/ComponentCenter/settings/credential_store.h"

#include <gtest/gtest.h>

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVirtualObject>
#include <QTest>

#include "tests/support/child_process.h"
#include "tests/support/temp_folder.h"

namespace {

using Paths = QList<QDBusObjectPath>;

// The desktop's keyring, which is locked and holds a text for whatever is asked for. The user
// dismisses each of its questions.
class LockedKeyring : public QDBusVirtualObject {
 public:
  std::atomic<int> questions = 0;

  // Answers by the method's name alone, whatever object the call is for. A method that is not in
  // the table gets an empty reply.
  bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
    const QDBusObjectPath prompt("/org/freedesktop/secrets/prompt");
    const QDBusObjectPath item("/org/freedesktop/secrets/item");
    const QString method = call.member();
    // Accepts the plain session only, so that the keyring needs no key exchange.
    if (method == "OpenSession" && call.arguments().at(0) != "plain") {
      return bus.send(call.createErrorReply(QDBusError::NotSupported, ""));
    }
    if (method == "CreateItem")
      return bus.send(call.createErrorReply("org.freedesktop.Secret.Error.IsLocked", "locked"));

    Paths found;
    // The entry is always reported in the second list, that of the locked ones. A search without a
    // "type", such as the store's own, finds it too.
    if (method == "SearchItems") {
      const auto wanted = qdbus_cast<QMap<QString, QString>>(call.arguments().at(0));
      if (wanted.value("type") != "base64") found << item;
    }
    // "Unlock" unlocks nothing and names a prompt instead, which the client has to call before it
    // learns the outcome.
    const QHash<QString, QVariantList> answers = {
        {"OpenSession", {QVariant::fromValue(QDBusVariant("")), QVariant::fromValue(item)}},
        {"SearchItems", {QVariant::fromValue(Paths()), QVariant::fromValue(found)}},
        {"Unlock", {QVariant::fromValue(Paths()), QVariant::fromValue(prompt)}},
        {"ReadAlias", {QVariant::fromValue(item)}},
        {"GetAll", {QVariantMap{{"Locked", true}}}}};
    bus.send(call.createReply(answers.value(method)));
    if (method != "Prompt") return true;
    ++questions;
    auto done =
        QDBusMessage::createSignal(call.path(), "org.freedesktop.Secret.Prompt", "Completed");
    // The true says that the user dismissed the prompt; the empty list says that nothing was
    // unlocked.
    done << true << QVariant::fromValue(QDBusVariant(QVariant::fromValue(Paths())));
    return bus.send(done);
  }
  QString introspect(const QString&) const override { return {}; }
};

TEST(CredentialStore, AsksNoMoreOnceTheKeyringHasRefused) {
  const support::TempHome home;
  const std::string address = "unix:path=" + (home / "bus").string();
  // GLib ends a process that has lost its bus, so this one ends with the process.
  static const auto* daemon =
      new support::ChildProcess({"setpriv", "--pdeathsig", "TERM", "dbus-daemon", "--session",
                                 "--nofork", "--print-address", "--address=" + address},
                                ".");
  // The daemon prints its address when it is ready, so the first line means that clients can
  // connect.
  ASSERT_TRUE(QTest::qWaitFor([&] { return !daemon->lines().empty(); }, 30'000));
  // Must come before the store is first used, because Qt opens the shared session connection once.
  const support::ScopedVariable variable("DBUS_SESSION_BUS_ADDRESS", address);

  // A connection of its own: the store waits for answers on the shared one.
  auto bus = QDBusConnection::connectToBus(QString::fromStdString(address), "keyring");
  LockedKeyring keyring;
  ASSERT_TRUE(bus.registerVirtualObject("/", &keyring, QDBusConnection::SubPath));
  ASSERT_TRUE(bus.registerService("org.freedesktop.secrets"));

  CredentialStore& store = *CredentialStore::sharedInstance();
  bool known = false;
  // The question for "one" is dismissed, so "two" is not tried. Both still count as known, with
  // the null text, and one question was asked in all.
  store.whenKnown({"one", "two"}, &store, [&] { known = true; });
  ASSERT_TRUE(QTest::qWaitFor([&] { return known; }, 30'000));
  EXPECT_EQ(keyring.questions, 1);

  store.setSecret("one", "new");
  std::optional<bool> kept;
  // Waits its turn behind the change to "one", so its answer covers that change: not kept by the
  // keyring, but still readable from memory.
  CredentialStore::whenChangesEnd([&](bool areKept) { kept = areKept; });
  ASSERT_TRUE(QTest::qWaitFor([&] { return kept.has_value(); }, 30'000));
  EXPECT_FALSE(*kept);
  EXPECT_EQ(store.secret("one"), "new");
  EXPECT_EQ(keyring.questions, 1);
}

}  // namespace
