import { ImageOff } from 'lucide-react';
import { ServerIcon } from '../../components/pictures/ServerIcon';
import { pickIcon } from '../icons/pickIcon';

interface IconCellProps {
  label: string;
  connectionId: string;
  value: number | undefined;
  open: () => (value: number) => void; // gives what is to be done with the icon for whoever is shown now
}

// The one permission whose number means a picture. Servers write it as a signed number.
export function IconCell({ label, connectionId, value = 0, open }: IconCellProps) {
  const iconId = value >>> 0;
  const pick = () => {
    const change = open();
    pickIcon(connectionId, iconId, (picked) => change(picked | 0));
  };
  return (
    <button className="permission-icon" aria-label={label} onClick={pick}>
      {iconId ? (
        <ServerIcon key={iconId} iconId={iconId} connectionId={connectionId} />
      ) : (
        <ImageOff size={16} aria-hidden />
      )}
    </button>
  );
}
