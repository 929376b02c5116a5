import { latinLetterOf } from '../actions/hotkeys';

// Ctrl+A selects the text that the user is reading. By default the browser would select every label in the
// window, too.
export function startSelectAll(): void {
  window.addEventListener('keydown', (event) => {
    const isWanted =
      event.ctrlKey && !event.altKey && !event.shiftKey && latinLetterOf(event).toLowerCase() === 'a';
    const target = event.target as Element;
    if (!isWanted || event.defaultPrevented || target.matches('input, textarea, [contenteditable]')) return;
    event.preventDefault();
    const selection = getSelection()!;
    const text = textAround(target) ?? textAround(selection.anchorNode);
    if (text) selection.selectAllChildren(text);
  });
}

function textAround(place: Node | null): Element | null {
  let text: Element | null = null;
  for (let each = place instanceof Element ? place : place?.parentElement; each; each = each.parentElement)
    if (getComputedStyle(each).userSelect === 'text') text = each;
  return text;
}
