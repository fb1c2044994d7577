/*
 * Calls the panel's methods directly, without showing it, and records what its closures receive.
 * The cases cover a file choice that outlasts the panel, a choice from the menu, and a run of
 * delay clicks.
 */
#include <QFileDialog>
#include <QMenu>
#include <QTest>

#include <gtest/gtest.h>

#include "app/PlayCenter/popovers/subtitles_view.h"
#include "common/osal/whole_file.h"
#include "tests/support/temp_folder.h"

TEST(SubtitlesPanel, AChoiceArrivesAlsoWhenThePanelHasGone) {
  const support::TempFolder folder;
  // The dialog accepts existing files only, so the file must be there; the space in its name
  // exercises the encoding.
  ASSERT_TRUE(WriteWholeFile(folder / "b c.ass", ""));
  QWidget window;
  QString chosen;
  {
    NUVSubtitlesViewController panel;
    panel.sheetWindow = &window;
    panel.subtitlesChangedClosure = [&](const QString& url) { chosen = url; };
    panel.addSubtitles();
  }
  auto* chooser = window.findChild<QFileDialog*>();
  chooser->selectFile((folder / "b c.ass").c_str());
  // accept is protected in QFileDialog but public in QDialog, hence the cast.
  static_cast<QDialog*>(chooser)->accept();
  EXPECT_EQ(chosen.toStdString(), "file://" + (folder / "b%20c.ass").string());
}

TEST(SubtitlesPanel, AFilmsOwnSubtitlesAreChosenFromAMenu) {
  NUVSubtitlesViewController panel;
  QString chosen;
  panel.offered = {{"a.en.srt", "http://a/1"}, {"a.zh.srt", "http://a/2"}};
  panel.subtitleName = "a.en.srt";
  panel.subtitlesChangedClosure = [&](const QString& url) { chosen = url; };
  panel.chooseOffered();
  const QList<QAction*> choices = panel.findChild<QMenu*>()->actions();
  // The tick comes from matching subtitleName with the offered name.
  EXPECT_TRUE(choices[0]->isChecked());
  choices[1]->trigger();
  EXPECT_EQ(chosen, "http://a/2");
}

TEST(SubtitlesPanel, ARunOfClicksGivesOneExactDelay) {
  NUVSubtitlesViewController panel;
  QList<float> reports;
  panel.subtitlesDelayTimeChanged = [&](float seconds) { reports << seconds; };
  for (int click = 0; click < 15; ++click) panel.plusDelayTime();
  ASSERT_TRUE(QTest::qWaitFor([&] { return !reports.isEmpty(); }, 30'000));
  // Adding 0.1 fifteen times in floats could miss 1.5; counting whole steps makes the exact
  // comparison hold.
  EXPECT_EQ(reports, QList{1.5f});
}
