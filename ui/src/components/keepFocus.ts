import type { MouseEvent } from 'react';

// For toolbar buttons beside a text field: a click does not move the focus out of the field. The user can go
// on typing, and a space does not press the button again.
export const keepFocusOnClick = (event: MouseEvent): void => event.preventDefault();

const fields = 'button, input, select, textarea, a[href], summary, [tabindex]';

// Restores the keyboard focus when the focused button disappears, for example after a click on "delete". The
// focus moves to the control with the same `data-same`. If there is none, it moves to the next control in
// that place. There are three exceptions:
// - After a mouse click, the focus is not restored. Mouse users do not need it, and their push-to-talk key
// might press the focused button.
// - While another window has the focus, nothing happens, because screen readers would read out the wrong
// window.
// - Buttons that cancel something (`data-gives-up`) never get the focus. The user's next Enter may still be
// meant for the old button.
export function keepFocus(): void {
  const root = document.getElementById('root')!; // dialogs and menus are outside of it
  // The position of the last focus in the page. It stays valid when the elements there are removed.
  const place = document.createRange();
  let last: HTMLElement = root;
  let list: Element | null = null; // the tree or table that contains the last focused element
  let hasKeys = false;
  let timer = 0;
  // A focus that disappears after a mouse click is not restored.
  addEventListener('keydown', () => (hasKeys ||= last.isConnected), true);
  addEventListener('pointerdown', () => (hasKeys = false), true);
  root.addEventListener('focusin', () => {
    // This does not use `event.target`: it may be a list that has already passed the focus on to one of its
    // rows.
    last = document.activeElement as HTMLElement;
    list = last.closest('[role=tree], [role=grid]');
    place.selectNode(last);
    place.collapse(true);
  });

  // Tab also continues from where the focus disappeared, even after mouse clicks. By default it would start
  // at the top of the window.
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
    // Lists choose the next row themselves, see `useRows`. That row gets the focus.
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
    // A list must not scroll to the focused row, because the user may have scrolled elsewhere.
    next?.focus({ preventScroll: next.matches('[data-index]') });
  }
  // A closing dialog gets a moment to return the focus by itself.
  const look = () => {
    if (isLost()) timer ||= window.setTimeout(goOn, 100);
  };
  new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
  addEventListener('focus', look);
}
