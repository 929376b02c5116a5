import { ImageOff } from 'lucide-react';
import { ServerIcon } from '../../components/pictures/ServerIcon';
import { pickIcon } from '../icons/pickIcon';

interface IconCellProps {
  label: string;
  connectionId: string;
  value: number | undefined;
  // Called when the user clicks the icon. Returns a function that saves the icon that the user then chooses.
  // The icon is saved for the group or person that was selected at the click, even if the user selects
  // another one in the meantime.
  open: () => (value: number) => void;
}

// The field for the permission whose value is the id of an icon. Servers write this id as a signed number.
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
