import './fields.css';
import { type ReactNode, type RefObject, useEffect, useRef, useState, type WheelEvent } from 'react';
import { Tab, TabList, TabPanel, Tabs } from 'react-aria-components';
import { isFirstPicture } from '../stores/firstPicture';
import { useStore } from '../stores/store';
import { t } from '../texts';

interface FieldProps {
  label: string;
  isWide?: boolean; // across all columns
  children: ReactNode;
}

export function Field({ label, isWide, children }: FieldProps) {
  return (
    <label className={isWide ? 'field wide' : 'field'}>
      <span>{label}</span>
      {children}
    </label>
  );
}

interface NumberFieldProps<None extends string | number> {
  label?: string; // where no text stands beside it
  value: number | None;
  min?: number;
  max?: number;
  isFraction?: boolean;
  disabled?: boolean;
  none?: { value: None; label: string }; // what the empty field means; without it there must be a number
  onChange: (value: number | None) => void;
}

export function NumberField<None extends string | number = number>(props: NumberFieldProps<None>) {
  const { label, value, min = 0, max = 2_147_483_647, isFraction, disabled, none, onChange } = props;
  const shown = value === none?.value ? '' : String(value);
  const [text, setText] = useState(shown);
  // "-0" is on its way to "-0.5".
  useEffect(() => setText((now) => (now && Number(now) === value ? now : shown)), [shown]);
  // To the browser "1.000" is one. It makes a dot of each comma.
  const field = useRef<HTMLInputElement>(null);
  const check = (input: HTMLInputElement) =>
    input.setCustomValidity(!isFraction && input.value.includes('.') ? t('common.wholeNumber') : '');
  useEffect(() => check(field.current!), [text]);
  return (
    <input
      ref={field}
      type="number"
      aria-label={label}
      value={text}
      min={min}
      max={max}
      step={isFraction ? 'any' : 1}
      disabled={disabled}
      required={!none}
      placeholder={none?.label}
      onWheel={scrollOnly}
      onInput={({ currentTarget }) => check(currentTarget)} // before the form looks for what is wrong
      onChange={({ target }) => {
        setText(target.value);
        if (!target.validity.valid) return;
        onChange(none && !target.value ? none.value : target.valueAsNumber);
      }}
    />
  );
}

// The wheel would change the number that was just typed. The browser leaves alone what is only to be read.
function scrollOnly({ currentTarget: field }: WheelEvent<HTMLInputElement>): void {
  field.readOnly = true;
  setTimeout(() => (field.readOnly = false));
}

// Of a text that is too long the browser would drop the end without a word. It stays, and is not sent until it fits.
export function useLongest(
  field: RefObject<HTMLTextAreaElement | null>,
  text: string,
  longest: number,
): void {
  const surplus = text.length - longest;
  useEffect(
    () => field.current?.setCustomValidity(surplus > 0 ? t('common.tooLong', { count: surplus }) : ''),
    [surplus],
  );
}

interface FormTabsProps {
  label: string;
  tabs: { id: string; title: string; content: ReactNode; isWhole?: boolean }[]; // whole: one part fills the page
}

// A form with more fields than fit: the common ones stand in the first group. The others are there, too, so that what
// was typed stays, and whatever is wrong is shown when the form is sent.
export function FormTabs({ label, tabs }: FormTabsProps) {
  const [open, setOpen] = useState(tabs[0]?.id ?? '');
  const box = useRef<HTMLDivElement>(null);
  const wrong = useRef<HTMLInputElement | null>(null);
  const isFirst = useStore(isFirstPicture);
  useEffect(() => {
    wrong.current?.reportValidity();
    wrong.current = null;
  }, [open]);
  useEffect(() => {
    const showWrong = (event: Event) => {
      const input = event.target as HTMLInputElement;
      const pages = [...box.current!.querySelectorAll('.form-page')];
      const page = tabs[pages.findIndex((each) => each.contains(input))];
      if (!page || page.id === open) return;
      event.preventDefault();
      wrong.current ??= input;
      setOpen(page.id);
    };
    box.current?.addEventListener('invalid', showWrong, true);
    return () => box.current?.removeEventListener('invalid', showWrong, true);
  });
  return (
    <Tabs
      ref={box}
      className="form-tabs"
      selectedKey={open}
      onSelectionChange={(key) => setOpen(String(key))}
    >
      <TabList aria-label={label}>
        {tabs.map(({ id, title }) => (
          <Tab key={id} id={id}>
            {title}
          </Tab>
        ))}
      </TabList>
      {tabs.map(({ id, content, isWhole }) => (
        <TabPanel
          key={id}
          id={id}
          shouldForceMount
          className={isWhole ? 'form-page whole' : 'form-page'}
          render={(panel) => <div {...panel} role={id === open ? 'region' : undefined} />}
        >
          {(!isFirst || id === open) && content}
        </TabPanel>
      ))}
    </Tabs>
  );
}
