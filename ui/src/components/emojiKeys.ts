// A picker types emoji as if they had keys of their own. The browser loses those that are longer than a letter.
export function startEmojiKeys(): void {
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || !event.isTrusted || !/^[\u{10000}-\u{10ffff}]$/u.test(event.key)) return;
    event.preventDefault();
    document.execCommand('insertText', false, event.key);
  });
}
