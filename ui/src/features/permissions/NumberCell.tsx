import { useEffect, useRef, useState } from 'react';
import { useUnsaved } from '../../components/unsaved';

const [least, most] = [-2_147_483_648, 2_147_483_647];

interface NumberCellProps {
  permission: string;
  label: string;
  value: number | undefined; // nothing = not set; emptying the field makes it so
  onChange: (value: number | undefined) => void;
}

// Takes what was written when it is left. The list gives the field to another permission, or takes it away, whenever
// it moves: what was written still goes to the one for which it was written, in place of what stood there by then.
export function NumberCell(props: NumberCellProps) {
  const [text, setText] = useState<string | null>(null); // while it is being written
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
  // A window that shows something else by then has asked, and it was discarded.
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
      // Whoever looks something up in another window has not finished: "7" may become "75".
      onBlur={({ relatedTarget }) => {
        const isAsked = relatedTarget?.closest('.modal-overlay'); // perhaps whether to discard it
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
