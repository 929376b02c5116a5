import './setting.css';
import { type ReactNode, useId } from 'react';
import { percent } from '../texts';
import { Range } from './Range';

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

export function Slider({ title, hint, value, min = 0, max, format = percent, onChange }: SliderProps) {
  return (
    <Setting title={title} hint={hint}>
      <span className="slider">
        <Range
          min={min}
          max={max}
          value={value}
          aria-label={title}
          onChange={(event) => onChange(event.target.valueAsNumber)}
        />
        <output>{format(Math.round(value))}</output>
      </span>
    </Setting>
  );
}
