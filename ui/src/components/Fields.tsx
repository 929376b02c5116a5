import './fields.css';
import { type ReactNode, useEffect, useState } from 'react';
import { Tab, TabList, TabPanel, Tabs } from 'react-aria-components';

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
  disabled?: boolean;
  none?: { value: None; label: string }; // what the empty field means; without it there must be a number
  onChange: (value: number | None) => void;
}

export function NumberField<None extends string | number = number>(props: NumberFieldProps<None>) {
  const { label, value, min = 0, max = 2_147_483_647, disabled, none, onChange } = props;
  const shown = value === none?.value ? '' : String(value);
  const [text, setText] = useState(shown);
  useEffect(() => setText(shown), [shown]);
  return (
    <input
      type="number"
      aria-label={label}
      value={text}
      min={min}
      max={max}
      disabled={disabled}
      required={!none}
      placeholder={none?.label}
      onChange={({ target }) => {
        setText(target.value);
        if (!target.validity.valid) return;
        onChange(none && !target.value ? none.value : target.valueAsNumber);
      }}
    />
  );
}

interface FormTabsProps {
  label: string;
  tabs: { id: string; title: string; content: ReactNode; isWhole?: boolean }[]; // whole: one part fills the page
}

// A form with more fields than fit: the common ones stand in the first group.
export function FormTabs({ label, tabs }: FormTabsProps) {
  return (
    <Tabs className="form-tabs">
      <TabList aria-label={label}>
        {tabs.map(({ id, title }) => (
          <Tab key={id} id={id}>
            {title}
          </Tab>
        ))}
      </TabList>
      {tabs.map(({ id, content, isWhole }) => (
        <TabPanel key={id} id={id} className={isWhole ? 'form-page whole' : 'form-page'}>
          {content}
        </TabPanel>
      ))}
    </Tabs>
  );
}
