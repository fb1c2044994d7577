#include <gtest/gtest.h>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/network/op_error.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/PlayCenter/error_page/error_page.h"

TEST(ErrorPage, TellsTheReasonAndOffersOnlyWhatCanHelp) {
  const QVariantList texts{
      QVariantMap{{"err_code", QVariantList{"1009", -4002}}, {"err_txt", "configured"}}};
  PrismoOnlineConfig::shareInstance()->setPrismoMethodMap(
      {{"mvmac_playerror_cfg", QVariantMap{{"err", texts}}}});
  const struct {
    int page, code, level2;
    const char *note, *text;
    bool retry, password;
  } cases[] = {
      {2, 1009, 0, "note", "configured", true, false},
      {2, 1007, 0, "note", "note", true, false},
      {10, -4002, 0, "", "该视频Mirvo暂无播放版权", false, false},
      {2, -2003, 0, "", "您输入的密码错误，请重新输入密码", false, true},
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
