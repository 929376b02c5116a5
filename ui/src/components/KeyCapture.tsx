import { X } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { accentBinding, bindingLabel, keyBinding, mouseBinding } from '../actions/hotkeys';
import { send } from '../backend/backend';
import { announce } from '../stores/dialogs';
import { t } from '../texts';

interface KeyCaptureProps {
  label: string;
  binding: string;
  onChange: (binding: string) => void;
}

const isModifier = (key: string) => /^(Control|Shift|Alt|AltGraph|Meta)$/.test(key);

// A button that takes the next key, key combination or mouse button as a shortcut. A modifier key alone
// counts when it is released.
export function KeyCapture({ label, binding, onChange }: KeyCaptureProps) {
  const [isWaiting, setWaiting] = useState(false);
  const [isRefused, setRefused] = useState(false); // the last key cannot be a shortcut
  const pressed = useRef(''); // the last key pressed while waiting
  useEffect(() => {
    if (!isWaiting) return;
    send('voice:choose-key', { isChoosing: true });
    return () => send('voice:choose-key', { isChoosing: false });
  }, [isWaiting]);

  // Waits until the user presses the new shortcut. The label of the button changes, but screen readers do not
  // read out a new label of the focused button. So the new text is announced to them.
  function wait(): void {
    setWaiting(true);
    setRefused(false);
    pressed.current = '';
    announce(t('keys.press'));
  }
  function take(next: string | null): void {
    if (next === null) return;
    setWaiting(false);
    announce(next ? bindingLabel(next) : t('keys.none'));
    onChange(next);
  }
  function refuse(): void {
    setRefused(true);
    announce(t('keys.unusable'));
  }
  function onKeyDown(event: KeyboardEvent): void {
    if (!isWaiting) return;
    event.preventDefault();
    event.stopPropagation(); // if the key is already a shortcut, it must not trigger its action now
    pressed.current = event.code;
    if (event.key === 'Escape') setWaiting(false);
    else if (!isModifier(event.key)) {
      const next = keyBinding(event.nativeEvent);
      // Backspace and Delete remove the current shortcut
      take(next === 'backspace' || (next === 'delete' && binding) ? '' : next);
    }
  }
  function onKeyUp(event: KeyboardEvent): void {
    if (!isWaiting) return;
    if (isModifier(event.key)) take(keyBinding(event.nativeEvent));
    else {
      const isMeant = event.key === 'Dead' || event.code === pressed.current;
      void accentBinding(event.nativeEvent).then((next) => (next || !isMeant ? take(next) : refuse()));
    }
  }
  function onMouseDown(event: MouseEvent): void {
    const button = isWaiting ? mouseBinding(event.button) : null;
    if (!button) return;
    event.preventDefault();
    event.stopPropagation();
    take(button);
  }

  const shown = isWaiting
    ? t(isRefused ? 'keys.unusable' : 'keys.press')
    : binding
      ? bindingLabel(binding)
      : t('keys.none');
  return (
    <span className="key-capture">
      <button
        className={`kq-btn ${isWaiting ? 'waiting' : ''}`}
        data-captures-keys={isWaiting || undefined}
        aria-label={`${label}: ${shown}`}
        onClick={wait}
        onBlur={() => setWaiting(false)}
        onKeyDown={onKeyDown}
        onKeyUp={onKeyUp}
        onMouseDown={onMouseDown}
      >
        {shown}
      </button>
      <button
        className="icon-btn"
        disabled={!binding}
        aria-label={t('keys.clear', { label })}
        title={t('keys.clear', { label })}
        onClick={() => onChange('')}
      >
        <X size={14} />
      </button>
    </span>
  );
}
