// For the pages of a plugin's windows: the browser's own dialogs would hold up all pages of the program, these only the
// one that asks.
'use strict';
(() => {
  function ask(kind, message, text) {
    const http = new XMLHttpRequest();
    http.open('POST', '{{ADDRESS}}', false);
    try {
      http.send(JSON.stringify({ kind, message: String(message).slice(0, 5000), text: String(text).slice(0, 5000) }));
      return JSON.parse(http.responseText).value;
    } catch {
      return null; // the page may ask nobody but its own server
    }
  }
  window.alert = (message = '') => void ask('alert', message, '');
  window.confirm = (message = '') => ask('confirm', message, '') === true;
  window.prompt = (message = '', text = '') => ask('prompt', message, text) ?? null;
})();
