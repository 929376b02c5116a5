// Replaces `alert`, `confirm` and `prompt` in the pages of a plugin's windows. The browser's own dialogs
// would block all pages of the program, these block only the page that asks.
'use strict';
(() => {
  function ask(kind, message, text) {
    const http = new XMLHttpRequest();
    http.open('POST', '{{ADDRESS}}', false);
    try {
      http.send(JSON.stringify({ kind, message: String(message).slice(0, 5000), text: String(text).slice(0, 5000) }));
      return JSON.parse(http.responseText).value;
    } catch {
      // The page's security policy may forbid the request to the program. Then there is no dialog.
      return null;
    }
  }
  window.alert = (message = '') => void ask('alert', message, '');
  window.confirm = (message = '') => ask('confirm', message, '') === true;
  window.prompt = (message = '', text = '') => ask('prompt', message, text) ?? null;
})();
