import type { MouseEvent } from 'react';

// For buttons beside a text field, as in the toolbar: a click leaves the focus in the field, so that the user
// can go on typing, and the next space does not press the button again.
export const keepFocusOnClick = (event: MouseEvent): void => event.preventDefault();

const fields = 'button, input, select, textarea, a[href], summary, [tabindex]';

// If a button disappears because the user has pressed it, the focus moves to the next control in its place,
// or to the control with the same `data-same`, which now does the same elsewhere.
// This is only for keyboard users: the mouse needs no focus, and a push-to-talk key would press a button that
// the user never chose. While another window has the focus, nothing happens: screen readers would speak of
// this window while the user works in the other. Buttons that give something up (`data-gives-up`) are
// skipped, since the next Enter may be meant for the button that was there before.
export function keepFocus(): void {
  const root = document.getElementById('root')!; // dialogs and menus are outside of it
  // the place of the last focus, even after the elements there have changed
  const place = document.createRange();
  let last: HTMLElement = root;
  let list: Element | null = null; // the list around `last`
  let hasKeys = false;
  let timer = 0;
  // a focus that was lost after a click is not restored
  addEventListener('keydown', () => (hasKeys ||= last.isConnected), true);
  addEventListener('pointerdown', () => (hasKeys = false), true);
  root.addEventListener('focusin', () => {
    // `event.target` may be a list, which passes the focus on to its row first
    last = document.activeElement as HTMLElement;
    list = last.closest('[role=tree], [role=grid]');
    place.selectNode(last);
    place.collapse(true);
  });

  // Tab continues from the lost place, too, if the user has worked with the mouse until now. The browser
  // would start at the top of the window.
  addEventListener('keydown', (event) => {
    if (event.key !== 'Tab' || event.shiftKey || last.isConnected || document.activeElement !== document.body)
      return;
    hasKeys = true;
    goOn();
    if (document.activeElement !== document.body) event.preventDefault();
  });

  const isLost = () =>
    hasKeys && !last.isConnected && document.activeElement === document.body && document.hasFocus();
  function goOn(): void {
    timer = 0;
    if (!isLost()) return;
    // In a list another row may be the current one by now, above or below the lost one. See `useRows`.
    const row = list?.querySelector<HTMLElement>('[data-index][tabindex="0"]');
    if (row?.getClientRects().length) return row.focus();
    const all = [...root.querySelectorAll<HTMLElement>(fields)].filter(
      (each) =>
        each.tabIndex >= 0 && !each.matches(':disabled, [data-gives-up]') && each.getClientRects().length > 0,
    );
    const { same } = last.dataset;
    const next =
      all.find((each) => same && each.dataset.same === same) ??
      all.find((each) => place.comparePoint(each, 0) > 0) ??
      all.at(-1);
    // a list stays where the user has scrolled it
    next?.focus({ preventScroll: next.matches('[data-index]') });
  }
  // A closing dialog gets a moment to return the focus by itself.
  const look = () => {
    if (isLost()) timer ||= window.setTimeout(goOn, 100);
  };
  new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
  addEventListener('focus', look);
}
