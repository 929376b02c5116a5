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

// The item that Enter selects after a search: the one with exactly this name, else the first match.
export const bestMatch = <Found extends { name: string }>(
  search: string,
  found: Found[],
): Found | undefined =>
  found.find(({ name }) => name === search.trim()) ??
  found.find(({ name }) => folded(name) === folded(search.trim())) ??
  found[0];

const wayKeys = ['ArrowUp', 'ArrowDown', 'Home', 'End'];

// A list beside the page, from which the user selects an item. With the arrow keys, an item is only selected
// when the user releases the key. Otherwise a held key would load every item that it passes.
export function PickList({ label, picks, chosen, onPick }: PickListProps) {
  const list = useRef<HTMLUListElement>(null);
  const one = chosen instanceof Set ? null : chosen;
  useEffect(() => {
    const row = one && list.current?.querySelector('[aria-current=true]')?.getBoundingClientRect();
    if (!row) return;
    // Scrolls to the selected row. `scrollIntoView` is not used, because it has a side effect: in a window
    // that has just opened, the first press of the Tab key would focus the element after this row, and not
    // the first one in the window.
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
  // When the user releases an arrow key, the row is selected after a short delay. This is because X11 may
  // report a held key as released and pressed again. The next press then cancels the selection.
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
  autoFocus?: boolean;
  onEnter?: () => void;
}

// A search field. Escape empties it, and only the next Escape closes the window.
export function SearchField({ label, value, onChange, autoFocus, onEnter }: SearchFieldProps) {
  return (
    <input
      type="search"
      aria-label={label}
      placeholder={label}
      value={value}
      autoFocus={autoFocus}
      spellCheck={false}
      onChange={({ target }) => onChange(target.value)}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && onEnter) {
          event.preventDefault(); // `onEnter` may focus a button, and Enter would then press this button, too
          if (!isHeld(event.nativeEvent)) onEnter();
        }
        if (event.key !== 'Escape' || !value) return;
        event.preventDefault();
        onChange('');
      }}
    />
  );
}

// Tells the user that the selected group, channel or person was deleted. No other one is selected, because
// the user's next click would change it.
export const Gone = ({ name }: { name?: string }) => (
  <p className="hint" role="status">
    {name ? t('permissions.deleted', { name }) : t('permissions.openedForGone')}
  </p>
);
