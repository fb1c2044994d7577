// Runs among the page's own scripts, before them. It gives the page the object "external" with the
// functions that the view's owner offers. Their calls go to relay.js as events.
(function (names) {
  const dispatch = document.dispatchEvent.bind(document);
  const tell = (name, values) =>
    dispatch(new CustomEvent('mirvo-external', {detail: JSON.stringify([name, values])}));

  const external = {};
  for (const name of names) external[name] = (...values) => { tell(name, values); };
  Object.defineProperty(window, 'external', {value: external, configurable: true, writable: true});

  // The engine does not tell the name of a window that is asked for, so named ones are caught here.
  const isNewName = (target) =>
    target && !target.startsWith('_') && target !== window.name &&
    ![...document.querySelectorAll('iframe, frame')].some((frame) => frame.name === target);
  const openNamed = (url) => tell('', [new URL(url, document.baseURI).href]);

  const open = window.open.bind(window);
  window.open = (url, target, features) => {
    if (!url || !isNewName(String(target ?? ''))) return open(url, target, features);
    openNamed(url);
    return null;
  };
  window.addEventListener('click', (event) => {
    const link = event.target.closest?.('a[href][target]');
    if (event.defaultPrevented || !link || !isNewName(link.target)) return;
    event.preventDefault();
    openNamed(link.href);
  });
})
