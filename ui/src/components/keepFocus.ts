import type { MouseEvent } from 'react';

// For buttons beside what is written, as in the toolbar: whoever clicks one goes on writing where he was, and no space that
// he types presses it again.
export const leaveFocus = (event: MouseEvent): void => event.preventDefault();

const fields = 'button, input, select, textarea, a[href], summary, [tabindex]';

// Whoever presses a button that goes away with what it has done goes on from what stands there next, or from the one
// that does the same elsewhere by now, see `data-same`. Only for those who use keys: the pointer needs no focus, and a
// key to talk would press what it has never chosen. And not while he is in another window: screen readers would speak
// of this one in the middle of what he does there. A button that gives something up, see `data-gives-up`, is passed
// over: the next Enter may be meant for what stood there before.
export function keepFocus(): void {
  const root = document.getElementById('root')!; // dialogs and menus lie beside it
  const place = document.createRange(); // stays where the focus was, whatever goes and comes there
  let last: HTMLElement = root;
  let list: Element | null = null; // around it
  let hasKeys = false;
  let timer = 0;
  addEventListener('keydown', () => (hasKeys ||= last.isConnected), true); // what the pointer has lost stays lost
  addEventListener('pointerdown', () => (hasKeys = false), true);
  root.addEventListener('focusin', () => {
    last = document.activeElement as HTMLElement; // a list has handed the focus on to its row before this hears of it
    list = last.closest('[role=tree], [role=grid]');
    place.selectNode(last);
    place.collapse(true);
  });

  // Whoever has worked with the mouse until now and presses Tab goes on from there, too, not from the window's top.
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
    // In a list somebody else may have the keys by now, above as well as below. See `useRows`.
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
    next?.focus({ preventScroll: next.matches('[data-index]') }); // a list stands where its reader has left it
  }
  // A dialog that closes has a moment to give the focus back.
  const look = () => {
    if (isLost()) timer ||= window.setTimeout(goOn, 100);
  };
  new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
  addEventListener('focus', look);
}
