import './pictures.css';
import { useRef } from 'react';
import { iconPicture, type IconPlace } from './pictureCaches';
import { usePicture } from './usePicture';

const lastBuiltIn = 1000;
export const builtInIcons = [100, 200, 300, 500, 600];

interface ServerIconProps extends IconPlace {
  iconId: number; // 0 = none
  title?: string; // whose icon it is, if nothing else on the page says it
  size?: number; // pixels
}

// The icon of a server, channel, group or person. Its space is reserved before it is loaded.
export function ServerIcon({ iconId, title, size = 16, ...place }: ServerIconProps) {
  const box = useRef<HTMLSpanElement>(null);
  const url = usePicture(box, iconId > lastBuiltIn ? iconPicture(iconId, place) : null);
  if (iconId === 0 || (iconId <= lastBuiltIn && !builtInIcons.includes(iconId))) return null;
  return (
    <span
      ref={box}
      className="server-icon"
      style={{ width: size, height: size }}
      title={title}
      role={title ? 'img' : undefined}
      aria-label={title}
    >
      {iconId <= lastBuiltIn ? (
        <BuiltInIcon name={`client-group_${iconId}`} />
      ) : (
        url && <img src={url} alt="" />
      )}
    </span>
  );
}

// One of the program's own icons, by its name in the sprite.
export const BuiltInIcon = ({ name }: { name: string }) => (
  <svg viewBox="0 0 16 16" aria-hidden>
    <use href={`./sprite.svg#${name}`} />
  </svg>
);
