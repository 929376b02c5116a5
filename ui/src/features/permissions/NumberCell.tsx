import { useEffect, useRef, useState } from 'react';
import { useUnsaved } from '../../components/unsaved';

const [least, most] = [-2_147_483_648, 2_147_483_647];

interface NumberCellProps {
  permission: string;
  label: string;
  value: number | undefined; // undefined = not set; emptying the field unsets it
  onChange: (value: number | undefined) => void;
}

// A field for a number, which is saved when the field loses the focus. When the list scrolls, it reuses the
// field for another permission or removes it. The typed number is still saved for the permission for which it
// was typed, as a change to the value that was shown then.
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
  // Saves the typed number when the field disappears. If the window shows something else by then, the user
  // was asked and has discarded the number.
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
      // A user who looks something up in another window has not finished typing: "7" may become "75".
      onBlur={({ relatedTarget }) => {
        // The focus went to a dialog, which may ask whether to discard the number.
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
