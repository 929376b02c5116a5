import { useEffect, useRef, useState } from 'react';
import { useUnsaved } from '../../components/unsaved';

const [least, most] = [-2_147_483_648, 2_147_483_647];

interface NumberCellProps {
  permission: string;
  label: string;
  value: number | undefined; // undefined = not set; emptying the field unsets it
  onChange: (value: number | undefined) => void;
}

// A number field that saves when it loses the focus. While the user scrolls, the table may use the same field
// for another permission, or remove it. The typed number is still saved, and for the right permission.
export function NumberCell(props: NumberCellProps) {
  const [text, setText] = useState<string | null>(null); // what the user is typing; null = nothing
  const written = useRef(props);
  if (text === null) written.current = props;
  const commit = useRef(() => {});
  commit.current = () => {
    if (text === null) return;
    setText(null);
    const number = /\d/.test(text) ? Math.min(most, Math.max(least, Number(text))) : undefined;
    const { value, onChange } = written.current;
    if (number !== value) onChange(number);
  };
  // The table may remove this field while it contains an unsaved number, for example when the user scrolls.
  // The number is then saved. But if the window's route has changed, the number is not saved: the user has
  // agreed to discard all unsaved input.
  const [shown] = useState(location.hash);
  useEffect(() => () => void (location.hash === shown && commit.current()), [props.permission]);
  useUnsaved(text !== null);
  return (
    <input
      type="text"
      inputMode="numeric"
      className="permission-number"
      aria-label={props.label}
      placeholder="–"
      value={text ?? props.value ?? ''}
      onChange={({ target }) => /^-?\d{0,10}$/.test(target.value) && setText(target.value)}
      // If the user changes to another window, the number is not saved yet. They may return and continue to
      // type: "7" may become "75".
      onBlur={({ relatedTarget }) => {
        // If a dialog takes the focus, the number is not saved either: the dialog may ask the user whether to
        // discard it.
        const isAsked = relatedTarget?.closest('.modal-overlay');
        if (document.hasFocus() && !isAsked) commit.current();
      }}
      onKeyDown={(event) => {
        if (event.key === 'Enter') commit.current();
        if (event.key !== 'Escape' || text === null) return;
        event.preventDefault();
        setText(null);
      }}
    />
  );
}
