/*
 * Sets up the Qt application that the widgets of the scrolling measurement need.
 */
#include <QApplication>

#include "bench/pages_probe/scrolling.h"

int main(int argc, char** argv) {
  const QApplication application(argc, argv);
  measureScrolling();
}
