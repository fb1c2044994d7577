#pragma once

#include <QObject>

#include <functional>

class MVWebView;

// Carries cookies between the shared jar and the web pages. It never starts the web engine.
// Handlers run from the event loop, and may be empty; a load that they begin sees the change.
// Main thread only.
class CookieManager : public QObject {
 public:
  static CookieManager* sharedInstance();

  // "a=1;b=2": the jar's cookies for the service's pages.
  QString wkwebMirvoCookie() const;
  // Copies the jar to the pages. The handler runs only while the view lives.
  void loadWKHTTPCookieStoreWithCompletionHandler(MVWebView* view, std::function<void()> handler);
  // Removes the cookies of all pages.
  void deleteWKHTTPCookie(std::function<void()> handler);

  // From now on the pages' cookies go into the jar, and the pages follow login and logout.
  // Each MVWebView calls it.
  void joinJarAndPages();

 private:
  void copyJarToPages();

  bool mJoined = false;  // not before the engine runs
};
