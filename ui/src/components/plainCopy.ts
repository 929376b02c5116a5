// The browser copies colours along: of a dark window the text would be white on white in a mail.
export function startPlainCopy(): void {
  window.addEventListener('copy', (event) => {
    const selection = getSelection()!;
    if (
      event.defaultPrevented ||
      selection.isCollapsed ||
      (event.target as Element).matches('input, textarea')
    )
      return;
    event.preventDefault();
    document.documentElement.toggleAttribute('data-copies', true);
    event.clipboardData!.setData('text/plain', selection.toString());
    document.documentElement.toggleAttribute('data-copies', false);
  });
}
