import './setting.css';
import { type KeyboardEvent, type ReactNode, useId, useRef } from 'react';
import { percent } from '../texts';

interface SettingProps {
  title: string;
  hint?: ReactNode;
  children: ReactNode;
}

// A row of a settings page: title and hint on one side, the control on the other.
export function Setting({ title, hint, children }: SettingProps) {
  return (
    <div className="setting">
      <div>
        <div>{title}</div>
        {hint && <div className="hint">{hint}</div>}
      </div>
      {children}
    </div>
  );
}

interface SwitchProps {
  title: string;
  hint?: string;
  isOn: boolean;
  disabled?: boolean;
  onChange: (on: boolean) => void;
}

export function Switch({ title, hint, isOn, disabled, onChange }: SwitchProps) {
  const about = useId();
  return (
    <label className="setting">
      <span>
        <span>{title}</span>
        {hint && (
          <span id={about} className="hint">
            {hint}
          </span>
        )}
      </span>
      {/* The checkbox does not have the role "switch": screen readers would call it a button and not say
          whether it is on. */}
      <input
        type="checkbox"
        className="switch"
        checked={isOn}
        disabled={disabled}
        aria-label={title}
        aria-describedby={hint && about}
        onChange={(event) => onChange(event.target.checked)}
      />
    </label>
  );
}

interface SliderProps {
  title: string;
  hint?: string;
  value: number;
  min?: number;
  max: number;
  format?: (value: number) => string;
  onChange: (value: number) => void;
}

// Handles Home, End, Page Up and Page Down for a slider that the user has clicked. By default these keys
// would move the slider, even to its end. But the user probably wants to scroll the page, so the keys do
// that.
function scrollPage(event: KeyboardEvent<HTMLElement>): void {
  const page = event.currentTarget.closest('.settings-page');
  if (!page) return;
  const { scrollHeight: all, clientHeight: sight } = page;
  const way = { Home: -all, End: all, PageUp: -sight, PageDown: sight }[event.key];
  if (!way) return;
  event.preventDefault();
  page.scrollBy(0, way);
}

export function Slider({ title, hint, value, min = 0, max, format = percent, onChange }: SliderProps) {
  const isClicked = useRef(false);
  return (
    <Setting title={title} hint={hint}>
      <span className="slider">
        <input
          type="range"
          min={min}
          max={max}
          value={value}
          aria-label={title}
          onPointerDown={() => void (isClicked.current = true)}
          onKeyDown={(event) => isClicked.current && scrollPage(event)}
          // When the slider loses the focus, it no longer counts as clicked. But if the user has only changed
          // to another window, it still does, because it gets the focus back when they return.
          onBlur={() => void (isClicked.current &&= !document.hasFocus())}
          onChange={(event) => onChange(event.target.valueAsNumber)}
        />
        <output>{format(Math.round(value))}</output>
      </span>
    </Setting>
  );
}
