import './iconField.css';
import { ImageOff } from 'lucide-react';
import { useRef } from 'react';
import { t } from '../../texts';
import { ServerIcon } from '../../components/pictures/ServerIcon';
import { pickIcon } from './pickIcon';

interface IconFieldProps {
  label: string; // for example 'Icon of the group'
  connectionId: string;
  value: number; // 0 = none
  disabled?: boolean;
  onChange: (iconId: number) => void;
}

// Shows the chosen icon. A button opens the window for choosing another one.
export function IconField({ label, connectionId, value, disabled, onChange }: IconFieldProps) {
  const change = useRef(onChange);
  change.current = onChange;
  const pick = () => pickIcon(connectionId, value, (iconId) => change.current(iconId));
  return (
    <div className="icon-field" role="group" aria-label={label}>
      <span className="icon-field-shown">
        {value ? (
          <ServerIcon key={value} iconId={value} connectionId={connectionId} />
        ) : (
          <ImageOff size={16} aria-hidden />
        )}
      </span>
      <button type="button" className="kq-btn" disabled={disabled} onClick={pick}>
        {t('icons.choose')}
      </button>
      {value !== 0 && (
        <button type="button" className="kq-btn" disabled={disabled} onClick={() => onChange(0)}>
          {t('icons.none')}
        </button>
      )}
    </div>
  );
}
