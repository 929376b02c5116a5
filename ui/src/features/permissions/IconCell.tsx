import { ImageOff } from 'lucide-react';
import { useEffect, useId, useRef } from 'react';
import { onEvent, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { ServerIcon } from '../../components/pictures/ServerIcon';

interface IconCellProps {
  label: string;
  connectionId: string;
  value: number | undefined;
  onChange: (value: number) => void;
}

// The one permission whose number means a picture. Servers write it as a signed number.
export function IconCell({ label, connectionId, value = 0, onChange }: IconCellProps) {
  const source = `${window.kq.label} ${useId()}`;
  const change = useRef(onChange);
  change.current = onChange;
  useEffect(
    () =>
      onEvent('icons:on-picked', (picked) => picked.source === source && change.current(picked.iconId | 0)),
    [source],
  );
  const iconId = value >>> 0;
  const pick = () =>
    run(request('app:open-icon-viewer-window', { connectionId, select: true, iconId, source }));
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
