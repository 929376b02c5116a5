import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { isHeld, soonestAgain } from '../../actions/onePress';
import { folded } from '../../components/search';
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

// Whom a search means when Enter is pressed: the one whose whole name it is, else the first that it has found.
export const meantBy = <Found extends { name: string }>(search: string, found: Found[]): Found | undefined =>
  found.find(({ name }) => name === search.trim()) ??
  found.find(({ name }) => folded(name) === folded(search.trim())) ??
  found[0];

const wayKeys = ['ArrowUp', 'ArrowDown', 'Home', 'End'];

// One of many, on the side. The Tab key stops there once, and the arrows lead through them. They pick as well, but only
// when the key is let go: a held one would ask the server for each that it passes.
export function PickList({ label, picks, chosen, onPick }: PickListProps) {
  const list = useRef<HTMLUListElement>(null);
  const one = chosen instanceof Set ? null : chosen;
  useEffect(() => {
    const row = one && list.current?.querySelector('[aria-current=true]')?.getBoundingClientRect();
    if (!row) return;
    // Not `scrollIntoView`: the Tab key would begin behind the row, in a window that has just opened.
    const box = list.current!.getBoundingClientRect();
    list.current!.scrollTop += Math.min(0, row.top - box.top) + Math.max(0, row.bottom - box.bottom);
  }, [one]);
  const isChosen = (id: string) => (chosen instanceof Set ? chosen.has(id) : id === chosen);
  const [reached, setReached] = useState('');
  const stop = picks.find(({ id }) => id === reached) ?? picks.find(({ id }) => isChosen(id)) ?? picks[0];

  function onKeyDown(event: KeyboardEvent): void {
    const all = [...list.current!.querySelectorAll('button')];
    const at = all.indexOf(event.target as HTMLButtonElement);
    const ways = { ArrowUp: all[at - 1], ArrowDown: all[at + 1], Home: all[0], End: all.at(-1) };
    const next = ways[event.key as keyof typeof ways];
    if (!next) return;
    clearTimeout(letGo.current);
    event.preventDefault();
    next.focus();
  }

  const letGo = useRef(0);
  useEffect(() => () => clearTimeout(letGo.current), []);
  function pick(id: string): void {
    clearTimeout(letGo.current);
    onPick(id);
  }
  // Of a held key X11 may tell that it goes up, and down again at once.
  function onKeyUp({ key }: KeyboardEvent, id: string): void {
    if (chosen instanceof Set || !wayKeys.includes(key)) return;
    clearTimeout(letGo.current);
    if (id !== chosen) letGo.current = window.setTimeout(() => pick(id), soonestAgain);
  }

  return (
    <ul
      ref={list}
      className="pick-list"
      aria-label={label}
      onKeyDown={onKeyDown}
      onBlur={() => setReached('')}
    >
      {picks.map(({ id, name, icon, detail, depth = 0 }) => (
        <li key={id}>
          <button
            type="button"
            className="side-item"
            aria-current={isChosen(id)}
            tabIndex={id === stop?.id ? 0 : -1}
            style={{ paddingInlineStart: 12 + depth * 14 }}
            onFocus={() => setReached(id)}
            onKeyUp={(event) => onKeyUp(event, id)}
            onClick={() => pick(id)}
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
        if (event.key === 'Enter' && onEnter) {
          event.preventDefault(); // else the same press counts for a button that gets the focus now
          if (!isHeld(event.nativeEvent)) onEnter();
        }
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
