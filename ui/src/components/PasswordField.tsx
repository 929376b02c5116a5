import { t } from '../texts';

interface PasswordFieldProps {
  label: string;
  password: string | undefined; // '' takes the one that is set away, undefined leaves it
  isSet: boolean;
  longest?: number;
  onChange: (password: string | undefined) => void;
}

// The one that is set is never told: an empty field keeps it, so taking it away needs a button.
export function PasswordField({ label, password, isSet, longest, onChange }: PasswordFieldProps) {
  const isRemoved = isSet && password === '';
  return (
    <div className="field">
      <span className="field-head">
        <span>{label}</span>
        {isSet && (
          <button type="button" className="link-btn" onClick={() => onChange(isRemoved ? undefined : '')}>
            {t(isRemoved ? 'passwordField.keep' : 'passwordField.remove')}
          </button>
        )}
      </span>
      <input
        type="password"
        aria-label={label}
        maxLength={longest}
        value={password ?? ''}
        placeholder={t(isSet && !isRemoved ? 'passwordField.isSet' : 'passwordField.none')}
        onChange={({ target }) => onChange(target.value || undefined)}
      />
    </div>
  );
}
