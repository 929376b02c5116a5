// Emoji pickers send each emoji as if it were a key. The browser drops those that take more than one UTF-16
// unit, so this inserts them.
export function startEmojiKeys(): void {
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || !event.isTrusted || !/^[\u{10000}-\u{10ffff}]$/u.test(event.key)) return;
    event.preventDefault();
    document.execCommand('insertText', false, event.key);
  });
}
