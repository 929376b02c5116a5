const controls = 'button, a, input, select, textarea, label, summary, [tabindex]';
const press = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const;
const doubleClick = { within: 500, around: 8 }; // milliseconds, pixels
const keysThatDo = ['Enter', 'Delete', 'Escape'];

// X11 tells of a held key as if it went up and down, and a busy machine does not always see through that. Nobody is so
// fast, in milliseconds.
export const soonestAgain = 80;
const repeats = new WeakSet<KeyboardEvent>();
export const isHeld = (event: KeyboardEvent): boolean => repeats.has(event);

// One press does one thing. What it does may bring something else under the pointer, or give that the focus: neither the
// second half of a double click nor a key that is still held is meant for it.
export function startOnePress(): void {
  const controlAt = ({ target }: Event) => (target instanceof Element ? target.closest(controls) : null);
  const passOver = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  let last = { time: -Infinity, x: 0, y: 0, control: null as Element | null };
  let isForAnother = false;
  function begin(event: PointerEvent): void {
    const { timeStamp: time, x, y, button } = event;
    const { within, around } = doubleClick;
    const isSecond = button === 0 && time - last.time < within && Math.hypot(x - last.x, y - last.y) < around;
    const control = controlAt(event);
    isForAnother = isSecond && control !== last.control;
    // One that is passed over does not count: whoever goes on clicking means the next.
    if (!isForAnother) last = { time, x, y, control };
  }
  addEventListener('pointerdown', begin, true);
  // A click without a number comes from a key, whatever the pointer did last.
  const isByKey = ({ type, detail }: MouseEvent) => type === 'click' && detail === 0;
  for (const part of press)
    addEventListener(part, (event) => isForAnother && !isByKey(event) && passOver(event), true);

  let held: Element | null = null;
  let released = { code: '', time: 0 };
  const keydown = (event: KeyboardEvent) => {
    const { key, code, repeat, timeStamp } = event;
    if (repeat || (code === released.code && timeStamp - released.time < soonestAgain)) repeats.add(event);
    const control = controlAt(event);
    if (!isHeld(event)) {
      held = control;
      last.time = -Infinity; // whoever types between two clicks means each of them
    }
    // In a text they go on, and in a search from one place to the next.
    const goesOn = control === held && control?.matches('input, textarea, [contenteditable]');
    if (isHeld(event) && keysThatDo.includes(key) && !goesOn) passOver(event);
  };
  addEventListener('keydown', keydown, true);
  addEventListener('keyup', ({ code, timeStamp: time }) => void (released = { code, time }), true);
}
