// Runs in a world of its own, which the page's scripts can't reach: only here is there a channel to
// the application, so the address that goes with each call is the true one.
(function () {
  let bridge = null;
  const waiting = [];
  const pass = (call) => bridge.receive(location.href, call);

  document.addEventListener('mirvo-external', (event) => {
    if (bridge) pass(String(event.detail));
    else waiting.push(String(event.detail));
  });
  new QWebChannel(qt.webChannelTransport, (channel) => {
    bridge = channel.objects.bridge;
    bridge.announce();
    waiting.forEach(pass);
  });
})();
