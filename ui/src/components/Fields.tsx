import './fields.css';
import {
  type ReactNode,
  type RefObject,
  type TextareaHTMLAttributes,
  useEffect,
  useRef,
  useState,
  type WheelEvent,
} from 'react';
import { Tab, TabList, TabPanel, Tabs } from 'react-aria-components';
import { isFirstRender } from '../stores/firstRender';
import { useStore } from '../stores/store';
import { t } from '../texts';

interface FieldProps {
  label: string;
  isWide?: boolean; // spans all columns of the form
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
  label?: string; // for screen readers, if there is no visible label
  value: number | None;
  min?: number;
  max?: number;
  isFraction?: boolean;
  disabled?: boolean;
  // If `none` is set, the user may leave the field empty. The field's value is then `none.value`, and its
  // placeholder is `none.label`. Without `none`, the user has to enter a number.
  none?: { value: None; label: string };
  onChange: (value: number | None) => void;
}

export function NumberField<None extends string | number = number>(props: NumberFieldProps<None>) {
  const { label, value, min = 0, max = 2_147_483_647, isFraction, disabled, none, onChange } = props;
  const shown = value === none?.value ? '' : String(value);
  const [text, setText] = useState(shown);
  // Keeps the typed text as long as it means the same number as `value`. Otherwise "-0" would become "0"
  // before the user can type "-0.5".
  useEffect(() => setText((now) => (now && Number(now) === value ? now : shown)), [shown]);
  // Refuses a dot in whole numbers. Some users write "1.000" or "1,000" for a thousand. But the browser turns
  // the comma into a dot, and reads both as 1.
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
      // `check` marks the field as invalid if the number has a mistake. It must run before the form's own
      // `onInput`, which looks for invalid fields. So it is called in `onInput`: `onChange` would be too
      // late.
      onInput={({ currentTarget }) => check(currentTarget)}
      onChange={({ target }) => {
        setText(target.value);
        if (!target.validity.valid) return;
        onChange(none && !target.value ? none.value : target.valueAsNumber);
      }}
    />
  );
}

// The mouse wheel must scroll the page and not change the number. The browser does not change read-only
// fields, so the field is read-only for a moment.
function scrollOnly({ currentTarget: field }: WheelEvent<HTMLInputElement>): void {
  field.readOnly = true;
  setTimeout(() => (field.readOnly = false));
}

// With `maxLength` the browser would silently cut off the end of a text that is too long. So the field keeps
// the whole text, and the form cannot be sent until the text fits.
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

interface LongTextProps extends TextareaHTMLAttributes<HTMLTextAreaElement> {
  value: string;
  longest: number; // letters
}

// A text of several lines that is limited by `useLongest`.
export function LongText({ longest, ...props }: LongTextProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  useLongest(field, props.value, longest);
  return <textarea ref={field} {...props} />;
}

interface FormTabsProps {
  label: string;
  // `isWhole`: the tab has a single element that fills it, such as an editor
  tabs: { id: string; title: string; content: ReactNode; isWhole?: boolean }[];
}

// A form with several tabs, the most common fields on the first one. Hidden tabs keep their input. If a field
// on a hidden tab is invalid, submitting the form opens that tab.
export function FormTabs({ label, tabs }: FormTabsProps) {
  const [open, setOpen] = useState(tabs[0]?.id ?? '');
  const box = useRef<HTMLDivElement>(null);
  const wrong = useRef<HTMLInputElement | null>(null);
  const isFirst = useStore(isFirstRender);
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
