#pragma once

#include <QString>

#include <functional>

class QWidget;

// Alerts block one window: that of the given widget, or the active one. The calls return at once
// with the alert, which deletes itself when it is answered. Texts are never read as markup.

// A notice with one button that closes it.
QWidget* showAlertWithMessageText(const QString& message, QWidget* window = nullptr);

// A null title leaves its button out; without any there is a plain OK button. Return chooses the
// first button, Escape the last. At most one handler runs, none when the window dies first.
QWidget* showAlertWithMessageText(const QString& message, const QString& informativeText,
                                  const QString& cancelTitle, const QString& okTitle,
                                  QWidget* window, std::function<void()> cancleCompletionHandler,
                                  std::function<void()> okCompletionHandler);
