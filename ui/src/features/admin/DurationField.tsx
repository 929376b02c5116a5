import './admin.css';
import { useState } from 'react';
import { Choice } from '../../components/Choice';
import { NumberField } from '../../components/Fields';
import { timeText, timeUnit } from '../../components/words';
import { t } from '../../texts';

const units = { minute: 60, hour: 3600, day: 86_400, week: 604_800 };
type Unit = keyof typeof units;

// The largest unit in which the duration is a whole number.
const unitOf = (seconds: number): Unit =>
  (Object.keys(units) as Unit[]).reverse().find((unit) => seconds % units[unit] === 0) ?? 'minute';

interface DurationFieldProps {
  seconds: number;
  canBeForever?: boolean; // whether the user can choose "forever", which is 0 seconds
  onChange: (seconds: number) => void;
}

export function DurationField({ seconds, canBeForever = false, onChange }: DurationFieldProps) {
  const [unit, setUnit] = useState<Unit>(seconds ? unitOf(seconds) : 'day');
  const count = Math.max(1, Math.round(seconds / units[unit]));
  return (
    <div className="field">
      <span>{t('duration.label')}</span>
      <span className="duration">
        {seconds > 0 && (
          <NumberField
            label={t('duration.count')}
            value={count}
            min={1}
            max={9999}
            onChange={(now) => onChange(now * units[unit])}
          />
        )}
        <Choice
          label={t('duration.unit')}
          value={seconds === 0 ? 'forever' : unit}
          options={[
            ...(Object.keys(units) as Unit[]).map((value) => ({ value, label: timeUnit(count, value) })),
            ...(canBeForever ? [{ value: 'forever' as const, label: t('duration.forever') }] : []),
          ]}
          onChange={(now) => {
            if (now === 'forever') return onChange(0);
            setUnit(now);
            onChange(count * units[now]);
          }}
        />
      </span>
    </div>
  );
}

export function durationText(seconds: number): string {
  if (seconds === 0) return t('duration.forever');
  const unit = unitOf(seconds);
  return timeText(seconds / units[unit], unit, 'long');
}
