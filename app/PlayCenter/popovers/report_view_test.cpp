/*
 * Sends a report from a shown dialog while the event loop runs, and waits first for the failure
 * text and then for the reasons to come back.
 */
#include "app/PlayCenter/popovers/report_view.h"

#include <QRadioButton>
#include <QTest>

#include <gtest/gtest.h>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"

TEST(ReportDialog, AReportThatDidNotArriveSaysSoAndKeepsTheReason) {
  QWidget window;
  ReportVideoViewController dialog(&window);
  window.show();
  dialog.show();
  QRadioButton* reason = dialog.findChildren<QRadioButton*>().at(2);
  reason->click();
  dialog.commitReport();
  const auto says = [&](const QString& text) {
    return std::ranges::any_of(dialog.findChildren<MVTextField*>(), [&](const auto* label) {
      return label->isVisible() && label->text() == text;
    });
  };
  EXPECT_TRUE(QTest::qWaitFor([&] { return says("举报失败，请稍后重试"); }, 30'000));
  EXPECT_TRUE(QTest::qWaitFor([&] { return reason->isVisible(); }, 30'000));
  // The choice outlives the failure message, so the viewer can commit again without picking a
  // reason anew.
  EXPECT_TRUE(reason->isChecked());
}
