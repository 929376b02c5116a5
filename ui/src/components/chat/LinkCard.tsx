import { useEffect, useState } from 'react';
import { request } from '../../backend/backend';
import type { LinkPreview } from '../../backend/chat';
import { OutsidePicture } from '../OutsidePicture';
import { openLink } from './Markup';
import { parseMarkup, type Piece } from './markup';

export function firstLink(text: string): string | null {
  const find = (pieces: Piece[]): string | null => {
    for (const piece of pieces) {
      if (typeof piece === 'string') continue;
      const href = piece.tag === 'link' ? piece.href : find(piece.children);
      if (href) return href;
    }
    return null;
  };
  return /:\/\/|www\./i.test(text) ? find(parseMarkup(text)) : null;
}

// What a linked page says about itself. Nothing when it says nothing.
export function LinkCard({ url }: { url: string }) {
  const [preview, setPreview] = useState<LinkPreview | null>(null);
  useEffect(() => {
    request('chat:get-link-preview', { url }).then(setPreview, () => {});
  }, [url]);
  if (!preview?.title) return null;
  return (
    <a className="link-card" tabIndex={-1} href={url} onClick={openLink}>
      <OutsidePicture url={preview.image} alt="" />
      <span>
        <small>{preview.siteName || new URL(url).host}</small>
        <strong>{preview.title}</strong>
        {preview.description && <span className="link-text">{preview.description}</span>}
      </span>
    </a>
  );
}
