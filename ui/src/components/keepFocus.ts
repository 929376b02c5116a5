import type { MouseEvent } from 'react';

// For toolbar buttons beside a text field: a click does not move the focus out of the field. The user can go
// on typing, and a space does not press the button again.
export const keepFocusOnClick = (event: MouseEvent): void => event.preventDefault();

const fields = 'button, input, select, textarea, a[href], summary, [tabindex]';

// Moves the keyboard focus to another control when the focused button disappears, for example after a click
// on "delete". The new control is the one with the same `data-same`, or else the next one in the page. There
// are three exceptions:
// - After a mouse click, the focus is not moved. Mouse users do not need it, and their push-to-talk key might
// press the newly focused button.
// - While another window has the focus, nothing happens. Otherwise screen readers would read out the wrong
// window.
// - Buttons that cancel something (`data-gives-up`) never get the focus. The user may press Enter again and
// mean the old button.
export function keepFocus(): void {
  const root = document.getElementById('root')!; // dialogs and menus are outside of this element
  // The position of the last focused element in the page. A `Range` stays valid when elements are removed.
  const place = document.createRange();
  let last: HTMLElement = root;
  let list: Element | null = null; // the tree or table that contains the last focused element
  let hasKeys = false;
  let timer = 0;
  // When the focused element disappears, the focus is only moved if the user has pressed a key since the last
  // mouse click.
  addEventListener('keydown', () => (hasKeys ||= last.isConnected), true);
  addEventListener('pointerdown', () => (hasKeys = false), true);
  root.addEventListener('focusin', () => {
    // The focused element. This is not always `event.target`: a list that gets the focus may already have
    // passed it on to one of its rows.
    last = document.activeElement as HTMLElement;
    list = last.closest('[role=tree], [role=grid]');
    place.selectNode(last);
    place.collapse(true);
  });

  // If the focused element has disappeared, Tab continues from its position, even after a mouse click. By
  // default the browser would start at the top of the window.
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
    // If the focus was in a tree or table, it moves to the list's current row. `useRows`, which handles the
    // keyboard in lists, has already chosen this row.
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
  // Waits 100 ms before it moves the focus, because a closing dialog may return the focus by itself.
  const look = () => {
    if (isLost()) timer ||= window.setTimeout(goOn, 100);
  };
  new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
  addEventListener('focus', look);
}
