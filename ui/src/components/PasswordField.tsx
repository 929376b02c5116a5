import { useId } from 'react';
import { t } from '../texts';

interface PasswordFieldProps {
  label: string;
  password: string | undefined; // '' removes the current password, undefined keeps it
  isSet: boolean;
  longest?: number;
  isReadable?: boolean; // shows what the user types, so that they notice a slip
  onChange: (password: string | undefined) => void;
}

// A field for a password that may already be set. The page never learns the current password. So an empty
// field keeps it, and the user needs a button to remove it.
export function PasswordField({ label, password, isSet, longest, isReadable, onChange }: PasswordFieldProps) {
  const field = useId(); // connects the label with the field, so that a click on the label focuses the field
  const isRemoved = isSet && password === '';
  return (
    <div className="field">
      <span className="field-head">
        <label htmlFor={field}>{label}</label>
        {isSet && (
          <button type="button" className="link-btn" onClick={() => onChange(isRemoved ? undefined : '')}>
            {t(isRemoved ? 'passwordField.keep' : 'passwordField.remove')}
          </button>
        )}
      </span>
      <input
        id={field}
        type={isReadable ? 'text' : 'password'}
        data-secret
        spellCheck={false}
        maxLength={longest}
        value={password ?? ''}
        placeholder={t(isSet && !isRemoved ? 'passwordField.isSet' : 'passwordField.none')}
        onChange={({ target }) => onChange(target.value || undefined)}
      />
    </div>
  );
}
