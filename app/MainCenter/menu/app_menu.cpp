#include "app/MainCenter/menu/app_menu.h"

#include <QApplication>
#include <QFileDialog>
#include <QKeyEvent>
#include <QWindow>

#include <utility>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/popup_look.h"
#include "app/ComponentCenter/network/service_call.h"
#include "app/ComponentCenter/settings/file_helper.h"
#include "app/MainCenter/menu/about_windows.h"
#include "app/MainCenter/menu/open_url_window.h"
#include "app/MainCenter/menu/recent_documents.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/video_tools/video_files.h"
#include "app/kit/desktop.h"
#include "common/osal/product_folders.h"
#include "sdk/kit/plist.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"

using namespace command_keys;

namespace {

constexpr qsizetype kMostRecords = 10;
constexpr int kWidestTitle = 360;
constexpr char kFeedbackPath[] = "/bwsvip/136/c5597b1a?wh_ttid=pc&fromPage=nuv_feedback";
constexpr QKeyCombination kQuitKeys = Qt::CTRL | Qt::Key_Q;

QString recordFile() {
  return NUVFileHelper::homeDirectoryAppendingFilename("recordDataFile.plist");
}

void playLocalFile(const QString& path) {
  NUVNotification::asyncPostNotify(commands::kPlayLocalVideo, QVariantMap{{kFilepath, path}});
}

template <class Controller>
void showOnTop(std::unique_ptr<Controller>& controller) {
  if (!controller) {
    controller = std::make_unique<Controller>();
    controller->window()->setWindowFlag(Qt::WindowStaysOnTopHint);
    controller->center();
  }
  controller->window()->show();
  controller->window()->activateWindow();
}

}  // namespace

AppMenuDelegate* AppMenuDelegate::sharedInstance() {
  static auto* menu = new AppMenuDelegate;
  return menu;
}

AppMenuDelegate::AppMenuDelegate()
    : mShortcuts({QEvent::KeyPress}, [this](QWindow* window, QEvent* event) {
        return handleShortcut(*window, *static_cast<QKeyEvent*>(event));
      }) {
  buildMenu();
  updateMenu();
  kit::Notifications::observe(commands::kInitLocalPlayRecord, this,
                              [this](const QVariant&) { loadRecentMenu(); });
  kit::Notifications::observe(commands::kUpdateLocalPlayRecord, this,
                              [this](const QVariant& param) { updateLocalPlayRecord(param); });
}

AppMenuDelegate::~AppMenuDelegate() = default;

void AppMenuDelegate::buildMenu() {
  mMainMenu.addAction("打开文件…", Qt::CTRL | Qt::Key_O, this, &AppMenuDelegate::openFile);
  mMainMenu.addAction("打开网址…", Qt::CTRL | Qt::Key_U, this, &AppMenuDelegate::openNetFile);
  mLocalMenu = mMainMenu.addMenu("最近播放");
  for (QMenu* menu : {&mMainMenu, mLocalMenu}) popup_look::dress(menu);
  mLocalMenu->addSeparator();
  mNoRecord = mLocalMenu->addAction("没有记录");
  mNoRecord->setEnabled(false);
  mLocalMenu->addSeparator();
  mClearRecent = mLocalMenu->addAction("清除记录", this, &AppMenuDelegate::clearRecentRecord);
  mMainMenu.addSeparator();
  mMainMenu.addAction("意见反馈", this, &AppMenuDelegate::feedback);
  mMainMenu.addAction("联系我们", this, &AppMenuDelegate::connectUs);
  mMainMenu.addAction("关于 Mirvo", this, &AppMenuDelegate::aboutPopWnd);
  mMainMenu.addSeparator();
  mMainMenu.addAction("退出 Mirvo", kQuitKeys, qApp, &QApplication::quit);
}

// Qt's own shortcuts need a window that holds the menu, and a start by file has none.
bool AppMenuDelegate::handleShortcut(const QWindow& window, const QKeyEvent& key) {
  const QKeyCombination keys = key.keyCombination();
  // A dialog keeps its keys, and the windows that it blocks get none. Others are free.
  if (key.isAutoRepeat() || (window.isModal() && keys != kQuitKeys)) return false;
  for (QAction* action : mMainMenu.actions()) {
    if (action->shortcut().isEmpty() || action->shortcut() != keys) continue;
    QMetaObject::invokeMethod(action, &QAction::trigger, Qt::QueuedConnection);
    return true;
  }
  return false;
}

void AppMenuDelegate::openNetFile() {
  if (!mOpenUrlControl) mOpenUrlControl = std::make_unique<OpenURLWindowController>();
  if (mOpenUrlControl->window()->isVisible()) return;
  const QVariantMap ids = mOpenUrlControl->openURL();
  if (!mOpenUrlControl->retValue) return;

  QVariantMap request;
  if (ids.contains(kVid)) {
    request = ids;
  } else if (ids.contains(kShowid)) {
    request = {{kVid, ids[kShowid]}, {kType, kShowid}};
  }
  request[kScm] = "a2h68.playpage.menu." + request.value(kVid).toString();
  request[kSpmUrl] = "a2h68.playpage.menu.playurl";
  request[kPageName] = "page_nuv_playpage";
  NUVNotification::asyncPostNotify(commands::kPlayVideo, request);
}

void AppMenuDelegate::openFile() {
  QFileDialog dialog(nullptr, "选择打开文件",
                     QString::fromStdString(FolderPath(ProductFolder::kMovies)),
                     fileFilter("视频", videoExtensions()));
  dialog.setFileMode(QFileDialog::ExistingFile);
  dialog.setOption(QFileDialog::HideNameFilterDetails);
  dialog.setSupportedSchemes({"file"});
  dialog.setWindowFlag(Qt::WindowStaysOnTopHint, kit::hasWindowOnTop());
  if (dialog.exec() == QDialog::Accepted) playLocalFile(dialog.selectedFiles().value(0));
}

void AppMenuDelegate::feedback() {
  const std::string appinfo =
      "do:pc|dov:" + SystemInfor::sysVersion() + "|an:mvmac|av:" + SystemInfor::appVersion();
  const QString extra =
      "mac:" + QString::fromStdString(SystemInfor::address()) + "|ztdid:" + ZTDevice::ztdid();
  const QString page = QString("%1&appinfo=%2&extra=%3")
                           .arg(serviceUrl(services::kFeedback, kFeedbackPath),
                                QString::fromStdString(appinfo), extra);
  NUVNotification::asyncPostNotify(commands::kGoWebBrowser, QVariantMap{{kUrl, page}});
}

void AppMenuDelegate::connectUs() { showOnTop(mContactUsWindow); }

void AppMenuDelegate::aboutPopWnd() { showOnTop(mAboutUsWnd); }

QString AppMenuDelegate::updataRecentMenuTitle(const QString& fileName) {
  return fileName.contains("_id") ? fileName.section("_id", 0, 0)
                                  : QFileInfo(fileName).completeBaseName();
}

void AppMenuDelegate::loadRecentMenu() {
  NUVFileHelper::finishReplacing(recordFile());
  const QVariant stored = kit::readPlist(recordFile());
  const QStringList noted = isArray(stored) ? stored.toStringList() : QStringList();
  const QStringList files = noted.filter("file://");
  mPlayRecordArray = files.mid(0, kMostRecords);
  updateMenu();
  if (files.size() == noted.size()) return;
  // Older versions noted films by address too, which may hold a password.
  saveRecords();
  NUVFileHelper::writeLater(&RecentDocuments::forgetAddresses);
}

void AppMenuDelegate::updateLocalPlayRecord(const QVariant& param) {
  const QVariant file = MVHD_safeObjectForKey(param, kFilepathUrl);
  if (file.typeId() != QMetaType::QUrl) return;
  NUVFileHelper::writeLater([url = file.toUrl()] { RecentDocuments::note(url); });
  updateRecentMenu(file.toUrl());
}

void AppMenuDelegate::updateRecentMenu(const QUrl& file) {
  const QString entry = file.toString(QUrl::FullyEncoded);
  mPlayRecordArray.removeAll(entry);
  mPlayRecordArray.prepend(entry);
  mPlayRecordArray = mPlayRecordArray.mid(0, kMostRecords);
  updateMenu();
  saveRecords();
}

void AppMenuDelegate::openRecord(const MenuItemWithFilePath* item) {
  const QUrl file(item->filePath);
  if (QFileInfo::exists(file.toLocalFile())) {
    playLocalFile(file.toLocalFile());
    return updateRecentMenu(file);
  }
  showAlertWithMessageText("本地播放记录文件不存在");
  mPlayRecordArray.removeAll(item->filePath);
  updateMenu();
  saveRecords();
}

void AppMenuDelegate::clearRecentRecord() {
  mPlayRecordArray.clear();
  updateMenu();
  saveRecords();
  NUVFileHelper::writeLater(&RecentDocuments::clear);
}

void AppMenuDelegate::updateMenu() {
  for (MenuItemWithFilePath* item : std::exchange(mRecentItems, {})) {
    mLocalMenu->removeAction(item);
    item->deleteLater();
  }
  for (const QString& entry : std::as_const(mPlayRecordArray)) {
    QString title = mLocalMenu->fontMetrics().elidedText(
        updataRecentMenuTitle(QUrl(entry).fileName()), Qt::ElideMiddle, kWidestTitle);
    auto* item = new MenuItemWithFilePath(title.replace('&', "&&"), this);
    item->filePath = entry;
    connect(item, &QAction::triggered, this, [this, item] { openRecord(item); });
    mLocalMenu->insertAction(mNoRecord, item);
    mRecentItems.append(item);
  }
  mNoRecord->setVisible(mRecentItems.isEmpty());
  mClearRecent->setEnabled(!mRecentItems.isEmpty());
}

void AppMenuDelegate::saveRecords() const {
  const QString path = recordFile();
  NUVFileHelper::replaceLater(path, [path, records = QVariant(mPlayRecordArray).toList()] {
    kit::writePlist(path, records);
    // What somebody watches is nobody else's business.
    QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner);
  });
}
