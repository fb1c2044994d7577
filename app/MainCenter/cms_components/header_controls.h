#pragma once

#include <QSize>
#include <QString>

#include <functional>

class FlatButton;
class MVButton;

class QWidget;
class TabBarView;

// The controls above a module's or a component's items.

inline constexpr int kTabBarHeight = 30;

// The text button that moves on to the next items. It is 55 wide, unless its title needs more.
MVButton* makeChangeButton(QWidget* parent, const QString& title, std::function<void()> change);
// Grey titles on nothing; the chosen one is blue, heavy and underlined.
void setUpTabLook(TabBarView* tabs);
// A button that is only that picture. A screen reader says its name.
FlatButton* makePictureButton(QWidget* parent, const QString& imageName, const QString& name,
                              std::function<void()> action);
