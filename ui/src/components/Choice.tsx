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

// React Aria scrolls to the selected option when it first draws the list, but misses it if the list has
// little room. So this function scrolls there a moment later.
function showSoon(mark: HTMLElement | null): void {
  requestAnimationFrame(() => requestAnimationFrame(() => mark?.scrollIntoView({ block: 'center' })));
}

// Tells whether the space that was just pressed belongs to a text: users may take the closed list for a text
// field and type into it, and then a space must not open the list. The key events are not stopped, since the
// same keys may open the microphone.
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

// A select field whose list looks like our menus, which the browser's own cannot. While the list is closed,
// no key changes the value.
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
      selectedKey={`=${value}`} // to React Aria an empty key means no selection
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
