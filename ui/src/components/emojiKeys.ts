// Inserts emojis from the desktop's emoji picker. Each emoji arrives as a key event. But the browser ignores
// such an event if its character has more than one UTF-16 unit, like most emojis.
export function startEmojiKeys(): void {
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || !event.isTrusted || !/^[\u{10000}-\u{10ffff}]$/u.test(event.key)) return;
    event.preventDefault();
    document.execCommand('insertText', false, event.key);
  });
}
