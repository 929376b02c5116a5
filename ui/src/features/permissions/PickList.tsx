import { type ReactNode, useEffect, useRef } from 'react';
import { t } from '../../texts';

export interface Pick {
  id: string;
  name: string;
  icon: ReactNode;
  detail?: string;
  depth?: number;
}

interface PickListProps {
  label: string;
  picks: Pick[];
  chosen: string | null | ReadonlySet<string>;
  onPick: (id: string) => void;
}

// One of many, on the side.
export function PickList({ label, picks, chosen, onPick }: PickListProps) {
  const list = useRef<HTMLUListElement>(null);
  const one = chosen instanceof Set ? null : chosen;
  useEffect(() => {
    if (one) list.current?.querySelector('[aria-current=true]')?.scrollIntoView({ block: 'nearest' });
  }, [one]);
  return (
    <ul ref={list} className="pick-list" aria-label={label}>
      {picks.map(({ id, name, icon, detail, depth = 0 }) => (
        <li key={id}>
          <button
            type="button"
            className="side-item"
            aria-current={chosen instanceof Set ? chosen.has(id) : id === chosen}
            style={{ paddingInlineStart: 12 + depth * 14 }}
            onClick={() => onPick(id)}
          >
            {icon}
            <span title={name} dir="auto">
              {name}
              {detail && <small>{detail}</small>}
            </span>
          </button>
        </li>
      ))}
    </ul>
  );
}

interface SearchFieldProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  isFirst?: boolean;
  onEnter?: () => void;
}

// Escape empties it before it closes the window.
export function SearchField({ label, value, onChange, isFirst, onEnter }: SearchFieldProps) {
  return (
    <input
      type="search"
      aria-label={label}
      placeholder={label}
      value={value}
      autoFocus={isFirst}
      spellCheck={false}
      onChange={({ target }) => onChange(target.value)}
      onKeyDown={(event) => {
        if (event.key === 'Enter') onEnter?.();
        if (event.key !== 'Escape' || !value) return;
        event.preventDefault();
        onChange('');
      }}
    />
  );
}

// In place of what was open when somebody has deleted it, or of what the window was opened for. No other one takes its
// place: the next click would change that.
export const Gone = ({ name }: { name?: string }) => (
  <p className="hint" role="status">
    {name ? t('permissions.deleted', { name }) : t('permissions.openedForGone')}
  </p>
);
