import './pictures.css';
import { useRef } from 'react';
import { avatarPicture } from './pictureCaches';
import { usePicture } from './usePicture';

interface AvatarProps {
  connectionId: string;
  name: string;
  uniqueId: string | null | undefined;
  avatarHash: string | null | undefined; // from the server's tree; empty = no avatar
  size?: number; // pixels
  // For long lists, to avoid many requests. The avatar is only shown if it is already in the cache, or if the
  // person changes it while the list is visible. Otherwise the first letter of the name is shown.
  isQuiet?: boolean;
}

// A person's avatar, or their initials as long as there is none. Screen readers skip it, since the name is
// beside it.
export function Avatar({
  connectionId,
  name,
  uniqueId,
  avatarHash,
  size = 32,
  isQuiet = false,
}: AvatarProps) {
  const box = useRef<HTMLSpanElement>(null);
  const before = useRef(avatarHash);
  const url = usePicture(
    box,
    uniqueId && avatarHash ? avatarPicture(connectionId, uniqueId, avatarHash) : null,
    !isQuiet || avatarHash !== before.current,
  );
  return (
    <span
      ref={box}
      className={isQuiet ? 'avatar quiet' : 'avatar'}
      data-letter={isQuiet && !url ? [...initials(name)][0] : undefined}
      style={{
        width: size,
        height: size,
        fontSize: size * (isQuiet ? 0.6 : 0.4),
        background: url || isQuiet ? undefined : faceColor(uniqueId || name),
      }}
      aria-hidden
    >
      {url ? <img src={url} alt="" /> : !isQuiet && initials(name)}
    </span>
  );
}

const faceColors = 6;

// The background colour of a person's initials. It depends only on the person, so it is the same in all
// windows.
function faceColor(person: string): string {
  const sum = [...person].reduce((so, letter) => (so * 31 + letter.codePointAt(0)!) % 65_521, 7);
  return `var(--kq-face-${sum % faceColors})`;
}

// The first letters of the first and the last word.
export function initials(name: string): string {
  const words = name.match(/[\p{L}\p{N}]+/gu) ?? [];
  const letters = words.length > 1 ? [words[0]!, words.at(-1)!] : [words[0] ?? name];
  return letters
    .map((word) => String.fromCodePoint(word.codePointAt(0) ?? 32))
    .join('')
    .toLocaleUpperCase();
}
