import { Check } from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { isLetter, stillWrites } from '../actions/hotkeys';
import { isFirstRender } from '../stores/firstRender';
import { useStore } from '../stores/store';
import { Button, ListBox, ListBoxItem, Popover, Select, SelectValue } from 'react-aria-components';

interface ChoiceProps<T extends string> {
  label: string;
  value: T;
  options: { value: T; label: string; language?: string }[];
  onChange: (value: T) => void;
  autoFocus?: boolean;
}

// React Aria scrolls to the selected option when it opens the list. But this fails if the window has little
// space for the list. So this function scrolls to the option a moment later.
function showSoon(mark: HTMLElement | null): void {
  requestAnimationFrame(() => requestAnimationFrame(() => mark?.scrollIntoView({ block: 'center' })));
}

// Detects a space that the user types as part of a text. Users sometimes take the closed list for a text
// field and type into it. A space must not open the list then. The key events still reach the page, because
// push-to-talk may need them.
function useWrittenSpace(box: RefObject<HTMLElement | null>): () => boolean {
  const isWritten = useRef(false);
  useEffect(() => {
    let last = -Infinity;
    const note = (event: KeyboardEvent) => {
      const { type, key, timeStamp } = event;
      isWritten.current = type === 'keydown' && key === ' ' && timeStamp - last < stillWrites;
      if (isLetter(event) || isWritten.current) last = timeStamp;
    };
    const list = box.current!;
    for (const type of ['keydown', 'keyup'] as const) list.addEventListener(type, note, true);
    return () => {
      for (const type of ['keydown', 'keyup'] as const) list.removeEventListener(type, note, true);
    };
  }, []);
  return () => isWritten.current;
}

// A select field whose list looks like our menus: the browser's own list cannot be styled. The value only
// changes in the open list, not by a key on the closed one.
export function Choice<T extends string>(props: ChoiceProps<T>) {
  const { label, value, options, onChange, autoFocus } = props;
  const shown = options.find((option) => option.value === value);
  const listed = useStore(isFirstRender) && shown ? [shown] : options;
  const [isOpen, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const isWrittenSpace = useWrittenSpace(box);
  return (
    <Select
      ref={box}
      className="select"
      aria-label={label}
      // React Aria takes an empty key for "nothing selected". So each key begins with "=", and is never
      // empty.
      selectedKey={`=${value}`}
      isOpen={isOpen}
      onOpenChange={(open) => setOpen(open && !isWrittenSpace())}
      onSelectionChange={(key) => isOpen && key !== null && onChange(String(key).slice(1) as T)}
    >
      <Button autoFocus={autoFocus}>
        <SelectValue>{shown?.label}</SelectValue>
      </Button>
      <Popover className="menu-popover" offset={4}>
        <ListBox>
          {listed.map((option) => (
            <ListBoxItem
              key={option.value}
              id={`=${option.value}`}
              textValue={option.label}
              lang={option.language}
            >
              <span className="menu-check" ref={option.value === value ? showSoon : undefined}>
                {option.value === value && <Check size={14} />}
              </span>
              <bdi>{option.label}</bdi>
            </ListBoxItem>
          ))}
        </ListBox>
      </Popover>
    </Select>
  );
}
