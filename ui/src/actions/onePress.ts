// What users can click or press.
const controls = 'button, a, input, select, textarea, label, summary, [tabindex]';
const press = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const;
const doubleClick = { within: 500, around: 8 }; // milliseconds, pixels
const keysThatDo = ['Enter', 'Delete', 'Escape'];

// In ms. X11 may report a held key as if it were pressed and released again and again. On a busy machine the
// browser does not always recognise that. So if a key is pressed again within this time, it counts as held.
export const soonestAgain = 80;
const repeats = new WeakSet<KeyboardEvent>();
export const isHeld = (event: KeyboardEvent): boolean => repeats.has(event);

// Makes each press of a key or mouse button trigger only one control. For example, a click may open a dialog,
// whose button is then under the pointer. This button must ignore the second half of a double click. In the
// same way, a control that has just got the focus must ignore a key that is still held.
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
    // Stores this click in `last`, but not if it is ignored. So a new control under the pointer ignores
    // clicks only for the time of a double click. After that it reacts, even if the user has clicked again
    // and again.
    if (!isForAnother) last = { time, x, y, control };
  }
  addEventListener('pointerdown', begin, true);
  // Browsers send a click with a `detail` of 0 when a key has pressed a button.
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
      last.time = -Infinity; // after a key, the next click is never part of a double click
    }
    // Keys may repeat in text fields: a held key types on, and Enter in a search field goes to the next
    // match.
    const goesOn = control === held && control?.matches('input, textarea, [contenteditable]');
    if (isHeld(event) && keysThatDo.includes(key) && !goesOn) passOver(event);
  };
  addEventListener('keydown', keydown, true);
  addEventListener('keyup', ({ code, timeStamp: time }) => void (released = { code, time }), true);
}
