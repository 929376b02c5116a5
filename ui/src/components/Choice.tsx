import { Check } from 'lucide-react';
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

// One of several. Its list looks like the menus, which the browser's own cannot.
export function Choice<T extends string>(props: ChoiceProps<T>) {
  const { label, value, options, onChange, autoFocus } = props;
  const shown = options.find((option) => option.value === value);
  const listed = useStore(isFirstPicture) && shown ? [shown] : options;
  return (
    <Select
      className="select"
      aria-label={label}
      selectedKey={`=${value}`} // an empty key would be none
      onSelectionChange={(key) => key !== null && onChange(String(key).slice(1) as T)}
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
