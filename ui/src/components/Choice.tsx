import { Check } from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { isLetter, stillWrites } from '../actions/hotkeys';
import { isFirstPicture } from '../stores/firstPicture';
import { useStore } from '../stores/store';
import { Button, ListBox, ListBoxItem, Popover, Select, SelectValue } from 'react-aria-components';

interface ChoiceProps<T extends string> {
  label: string;
  value: T;
  options: { value: T; label: string; language?: string }[];
  onChange: (value: T) => void;
  autoFocus?: boolean;
}

// The list itself scrolls to what is chosen in its first picture, and misses it where it has little room.
function showSoon(mark: HTMLElement | null): void {
  requestAnimationFrame(() => requestAnimationFrame(() => mark?.scrollIntoView({ block: 'center' })));
}

// Whether a space is part of what somebody types who takes the closed list for a field. The events go on: the same keys
// may open the microphone.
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

// One of several. Its list looks like the menus, which the browser's own cannot. While it is closed no key changes
// what is chosen.
export function Choice<T extends string>(props: ChoiceProps<T>) {
  const { label, value, options, onChange, autoFocus } = props;
  const shown = options.find((option) => option.value === value);
  const listed = useStore(isFirstPicture) && shown ? [shown] : options;
  const [isOpen, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const isWrittenSpace = useWrittenSpace(box);
  return (
    <Select
      ref={box}
      className="select"
      aria-label={label}
      selectedKey={`=${value}`} // an empty key would be none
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
