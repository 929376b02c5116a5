// Copies text without its colours. The browser would copy them, too: text from a dark window would be white
// on white in an email.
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
