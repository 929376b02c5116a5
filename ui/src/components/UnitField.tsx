import { useState } from 'react';
import { t } from '../texts';
import { Choice } from './Choice';
import { NumberField } from './Fields';
import { unitName } from './words';

const sizes = { byte: 1, kilobyte: 1e3, megabyte: 1e6, gigabyte: 1e9 };
const units: Record<'time' | 'bytes' | 'bytes-per-second', Record<string, number>> = {
  time: { second: 1, minute: 60, hour: 3600, day: 86_400 },
  bytes: sizes,
  'bytes-per-second': sizes,
};

interface UnitFieldProps {
  label: string;
  kind: keyof typeof units;
  value: number; // in seconds or bytes
  none?: { value: number; label: string }; // what the empty field means
  onChange: (value: number) => void;
}

// A field for a duration or an amount of data. If the user does not change it, the value stays exactly the
// same, to the last byte.
export function UnitField({ label, kind, value, none, onChange }: UnitFieldProps) {
  const all = units[kind];
  // The field first shows the value in the largest unit that needs no fraction: 120 seconds as 2 minutes.
  const names = Object.keys(all);
  const [unit, setUnit] = useState(
    () =>
      [...names].reverse().find((each) => value > 0 && value % all[each]! === 0) ??
      (kind === 'time' ? 'minute' : 'megabyte'),
  );
  const isNone = value === none?.value;
  const count = isNone ? value : value / all[unit]!;
  const nameOf = (each: string) =>
    kind === 'time'
      ? unitName(count, each, 'long')
      : unitName(count, kind === 'bytes' ? each : `${each}-per-second`, 'short');
  return (
    <div className="field">
      <span>{label}</span>
      <span className="with-unit">
        <NumberField
          label={label}
          value={count}
          max={Number.MAX_SAFE_INTEGER}
          isFraction
          none={none}
          onChange={(now) => onChange(now === none?.value ? now : Math.round(now * all[unit]!))}
        />
        <Choice
          label={`${label}: ${t('duration.unit')}`}
          value={unit}
          options={names.map((each) => ({ value: each, label: nameOf(each) }))}
          onChange={(next) => {
            setUnit(next);
            if (!isNone) onChange(Math.round(count * all[next]!));
          }}
        />
      </span>
    </div>
  );
}
