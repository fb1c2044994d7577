/*
 * Measures the speed of one address by timing a transfer until more than 5,000,000 bytes, or the
 * whole body, have come. getCDNTest starts the clock and the request, didWriteData judges each
 * progress report, and the outcomes of a started request meet in finish, which delivers the text
 * once.
 */
#include "player/playerengine/statistics/playlink/cdn_downloader.h"

#include "player/playerengine/statistics/monitor/record_values.h"

namespace {

constexpr int64_t kEnoughBytes = 5'000'000;
// The transfer ends here by itself, however late the main thread cancels it.
constexpr qsizetype kMostBytes = kEnoughBytes + (1 << 20);

QString errorText(const QString& error) { return "\n error is " + error + '\n'; }

}  // namespace

void MXCDNFileDownloader::getCDNTest(const QString& url,
                                     std::function<void(const QString&)> completion) {
  if (url.isEmpty()) {
    return completion(
        "\nMXCDNFileDownloader: cdn test error. Because test cdn url string is nil.\n");
  }
  // The handler, the opening text and the clock must be ready before the request is sent, as its
  // callbacks use all three.
  finishHandle = std::move(completion);
  resultString = QString(
                     "\n MXCDNFileDownloader: Begin test.\nCDNURL string is: %1\n Test "
                     "begin.NSURLSession is %2\n, NSURLSessionDownloadTask is %3\n")
                     .arg(url, http::kErrorDomain, "GET");
  beginTime.start();
  // Each callback holds this pointer, which keeps the object alive. It throws if no shared_ptr
  // owns the object.
  const auto self = shared_from_this();
  http::send(
      {.url = url,
       .timeout = longestTest,
       .maxBodySize = kMostBytes,
       .onProgress = [self](const http::Progress& progress) { self->didWriteData(progress); }},
      [self](const http::Response&) { self->finish("location memory, download succeed."); },
      [self](const http::Error& error, const http::Response&) {
        self->finish(errorText(error.description()));
      },
      task);
}

void MXCDNFileDownloader::didWriteData(const http::Progress& progress) {
  // Integer division leaves the class of the status: 206 gives 2 and goes on, 404 gives 4 and
  // fails, so an error page is not timed as a segment.
  if (progress.status / 100 != 2) {
    return finish(errorText(QString("Request failed with status %1").arg(progress.status)));
  }
  const double seconds = beginTime.nsecsElapsed() / 1e9;
  // With 3,000,000 of 8,000,000 bytes the test waits on until its time is up. A body of 2,000,000
  // bytes ends the test when it is complete, since the total then equals what was expected.
  if (progress.total <= kEnoughBytes && progress.total < progress.expected) {
    // The request's own limit is one of silence only.
    if (!beginTime.hasExpired(longestTest.count())) return;
    return finish(errorText(
        QString("Only %1 bytes came in %2 s").arg(progress.total).arg(decimalText(seconds, 2))));
  }
  // 5,100,000 bytes in 2 s are 5100 kilobytes, told as 2550.00.
  const double kilobytes = progress.total / 1000.0;
  finish(QString("\nMXCDNFileDownloader: speed is %1 Kb/s. /n download continue %2.s\n %3 "
                 "KbytesWritten, %4 totalKBytesWritten, %5 totalKBytesExpectedToWrite.\n Suspend "
                 "and cancel download. CDN Test Finished. Load CDN data succeed.\n")
             .arg(decimalText(static_cast<float>(kilobytes / seconds), 2), decimalText(seconds, 2),
                  decimalText(progress.step / 1000.0, 2), decimalText(kilobytes, 2),
                  decimalText(progress.expected / 1024.0, 2)));
}

void MXCDNFileDownloader::finish(const QString& lastText) {
  // The flag is set before the cancel, so a callback that the cancel or a late report brings
  // returns here and cannot complete the test twice.
  if (std::exchange(isSended, true)) return;
  task.cancel();
  resultString += lastText;
  // The handler is moved out before it runs, so what it captured is released after the call.
  std::exchange(finishHandle, nullptr)(resultString);
}
