import { useEffect, useRef, useState } from 'react';

const [least, most] = [-2_147_483_648, 2_147_483_647];

interface NumberCellProps {
  label: string;
  value: number | undefined; // nothing = not set; emptying the field makes it so
  onChange: (value: number | undefined) => void;
}

// Takes what was written when it is left, also when the list moves it out of sight.
export function NumberCell({ label, value, onChange }: NumberCellProps) {
  const [text, setText] = useState<string | null>(null); // while it is being written
  const commit = useRef(() => {});
  commit.current = () => {
    if (text === null) return;
    setText(null);
    const number = /\d/.test(text) ? Math.min(most, Math.max(least, Number(text))) : undefined;
    if (number !== value) onChange(number);
  };
  useEffect(() => () => commit.current(), []);
  return (
    <input
      type="text"
      inputMode="numeric"
      className="permission-number"
      aria-label={label}
      placeholder="–"
      value={text ?? value ?? ''}
      onChange={({ target }) => /^-?\d{0,10}$/.test(target.value) && setText(target.value)}
      onBlur={() => commit.current()}
      onKeyDown={(event) => {
        if (event.key === 'Enter') commit.current();
        if (event.key !== 'Escape' || text === null) return;
        event.preventDefault();
        setText(null);
      }}
    />
  );
}
