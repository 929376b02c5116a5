import { type ComponentProps, type KeyboardEvent, useRef } from 'react';

// Handles Home, End, Page Up and Page Down for a slider that the user has clicked. By default these keys
// would move the slider, even to its end, and somebody would suddenly be loud. But the user probably wants to
// scroll. In the settings the keys scroll the page, and elsewhere they do nothing.
function scrollPage(event: KeyboardEvent<HTMLElement>): void {
  if (!/^(Home|End|PageUp|PageDown)$/.test(event.key)) return;
  event.preventDefault();
  const page = event.currentTarget.closest('.settings-page');
  if (!page) return;
  const { scrollHeight: all, clientHeight: sight } = page;
  page.scrollBy(0, { Home: -all, End: all, PageUp: -sight }[event.key] ?? sight);
}

// A slider. After a click it takes only the arrow keys, and after Tab all keys.
export function Range({ onBlur, ...props }: ComponentProps<'input'>) {
  const isClicked = useRef(false);
  return (
    <input
      type="range"
      {...props}
      // A click on the slider's label sends no "pointerdown" here, only "click".
      onPointerDown={() => void (isClicked.current = true)}
      onClick={() => void (isClicked.current = true)}
      onKeyDown={(event) => isClicked.current && scrollPage(event)}
      // When the slider loses the focus, it no longer counts as clicked. But if the user has only changed
      // to another window, it still does, because it gets the focus back when they return.
      onBlur={(event) => {
        isClicked.current &&= !event.currentTarget.ownerDocument.hasFocus();
        onBlur?.(event);
      }}
    />
  );
}
