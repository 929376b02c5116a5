// The browser ignores key events whose character has more than one UTF-16 unit, such as most emojis. So this
// function inserts the emojis that the desktop's emoji picker sends as key events.
export function startEmojiKeys(): void {
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || !event.isTrusted || !/^[\u{10000}-\u{10ffff}]$/u.test(event.key)) return;
    event.preventDefault();
    document.execCommand('insertText', false, event.key);
  });
}
