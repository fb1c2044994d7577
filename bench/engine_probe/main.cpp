// engine_probe start VID | download URL

#include <QApplication>

#include <clocale>

#include "bench/engine_probe/probe.h"
#include "common/osal/zud_log.h"

// Answers with 0 when the figure could be measured, else 1; a missing argument reaches the chosen
// function as an empty string.
int main(int argc, char** argv) {
  const QApplication application(argc, argv);
  // QApplication takes the locale from the environment, so the decimal point of the C locale has
  // to be restored after it.
  std::setlocale(LC_NUMERIC, "C");
  ZudLogSetOutput(0);
  const QStringList arguments = QApplication::arguments();
  const auto measure = arguments.value(1) == "start" ? measureStart : measureTestDownload;
  return measure(arguments.value(2)) ? 0 : 1;
}
