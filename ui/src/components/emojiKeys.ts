// Inserts emojis from the desktop's emoji picker. They arrive as key events, but the browser ignores those of
// more than one UTF-16 unit.
export function startEmojiKeys(): void {
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || !event.isTrusted || !/^[\u{10000}-\u{10ffff}]$/u.test(event.key)) return;
    event.preventDefault();
    document.execCommand('insertText', false, event.key);
  });
}
