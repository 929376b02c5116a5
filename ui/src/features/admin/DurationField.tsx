import './admin.css';
import { useState } from 'react';
import { Choice } from '../../components/Choice';
import { NumberField } from '../../components/Fields';
import { formatNumber, t } from '../../texts';

const units = { minutes: 60, hours: 3600, days: 86_400, weeks: 604_800 };
type Unit = keyof typeof units;

// The largest unit that says it without a fraction.
const unitOf = (seconds: number): Unit =>
  (Object.keys(units) as Unit[]).reverse().find((unit) => seconds % units[unit] === 0) ?? 'minutes';

interface DurationFieldProps {
  seconds: number;
  canBeForever?: boolean; // which is 0
  onChange: (seconds: number) => void;
}

export function DurationField({ seconds, canBeForever = false, onChange }: DurationFieldProps) {
  const [unit, setUnit] = useState<Unit>(seconds ? unitOf(seconds) : 'days');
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
            ...(Object.keys(units) as Unit[]).map((value) => ({ value, label: t(`duration.${value}`) })),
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

const names = { minutes: 'minute', hours: 'hour', days: 'day', weeks: 'week' } as const;

export function durationText(seconds: number): string {
  if (seconds === 0) return t('duration.forever');
  const unit = unitOf(seconds);
  return formatNumber(seconds / units[unit], {
    style: 'unit',
    unit: names[unit],
    unitDisplay: 'long',
    maximumFractionDigits: 0,
  });
}
