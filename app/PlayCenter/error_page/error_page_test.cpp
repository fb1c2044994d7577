/*
 * Both tests drive a real page through showErrorView and read its public widgets. The first runs a
 * table of errors through a single page, so each row also proves that the state left by the row
 * before is undone. The second has a local service answer slowly, so that a payment offer arrives
 * when another error is already on show.
 */
#include <gtest/gtest.h>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/network/op_error.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/PlayCenter/error_page/error_page.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

TEST(ErrorPage, TellsTheReasonAndOffersOnlyWhatCanHelp) {
  // The list names one code as text and one as a number. Code 1009 is expected to show
  // "configured" although the error brings a note, while 1007 is not listed and shows its note.
  // The -4002 row, on page 10 and without a note, expects the built-in text.
  const QVariantList texts{
      QVariantMap{{"err_code", QVariantList{"1009", -4002}}, {"err_txt", "configured"}}};
  PrismoOnlineConfig::shareInstance()->setPrismoMethodMap(
      {{"mvmac_playerror_cfg", QVariantMap{{"err", texts}}}});
  // With play code 1006, second-level code 31503 has a server text that wins, but 31404 has none
  // and leaves the play code's text. Play code 7 has no text, so 20408 and 20450 decide.
  const struct {
    int page, code, level2;
    const char *note, *text;
    bool retry, password;
  } cases[] = {
      {2, 1009, 0, "note", "configured", true, false},
      {2, 1007, 0, "note", "note", true, false},
      {10, -4002, 0, "", "该视频Mirvo暂无播放版权", false, false},
      {2, -2003, 0, "", "您输入的密码错误，请重新输入密码", false, true},
      {2, 1006, 31404, "", "视频文件已损坏，建议重新缓存视频后播放", true, false},
      {2, 1006, 31503, "", "系统繁忙，请稍后重试", true, false},
      {2, 1006, 31401, "", "服务器拒绝访问，请检查用户名和密码", true, false},
      {2, 1006, 30040, "", "服务器证书不可信，无法播放", true, false},
      {2, 7, 20408, "", "网络连接异常，请检查设置", true, false},
      {2, 7, 20450, "", "获取视频资源有误，建议您稍后再试", true, false},
  };
  MediaErrorViewController page;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.code);
    OPError error;
    error.code = c.page;
    error.playerCode = c.code;
    error.level2ErrorCode = c.level2;
    error.message = c.note;
    page.showErrorView(error, "v");
    EXPECT_FALSE(page.errorView->isHidden());
    EXPECT_EQ(page.errorViewTextField->text(), c.text);
    EXPECT_EQ(page.retryPlayBtn->isEnabled(), c.retry);
    EXPECT_EQ(page.passwordView->isHidden(), !c.password);
  }
}

TEST(ErrorPage, AnOfferThatComesLateDoesNotReplaceTheNextError) {
  constexpr char kOffer[] = "mirvo.videos.pay.info.get";
  const support::TempHome home;
  service::LocalService service;
  const support::ScopedVariable address("MIRVO_SERVICE", service.baseAddress());
  MediaErrorViewController page;
  // The late answer comes once as a success and once as a failure; neither may touch the newer
  // error.
  for (const int status : {200, 500}) {
    service.script(kOffer, {.delay = std::chrono::milliseconds(300), .status = status});
    const size_t asked = service.requests(kOffer).size();
    OPError error;
    error.code = page_codes::kPayment;
    page.showErrorView(error, "v");
    // The second error must come while the offer is under way. The count is compared with the one
    // before, since the second round still sees the first round's request.
    ASSERT_TRUE(support::runUntil([&] { return service.requests(kOffer).size() > asked; }));
    error.code = page_codes::kGeneral;
    error.message = "next";
    page.showErrorView(error, "v");
    // Twice the delay of the answer, so it has had time to arrive before the checks.
    QTest::qWait(600);
    EXPECT_TRUE(page.vipView->isHidden());
    EXPECT_EQ(page.errorViewTextField->text(), "next");
  }
}
