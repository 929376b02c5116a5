import { Fragment, type MouseEvent, useMemo } from 'react';
import { request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { parseLogLine, parseMarkup, type Piece } from './markup';

export interface ClientLink {
  clientId: number;
  uid: string;
}

interface MarkupProps {
  text: string;
  isLog?: boolean;
  onClient?: (client: ClientLink, event: MouseEvent) => void;
}

export function Markup({ text, isLog = false, onClient }: MarkupProps) {
  const pieces = useMemo(() => (isLog ? parseLogLine(text) : parseMarkup(text)), [text, isLog]);
  return <Pieces pieces={pieces} onClient={onClient} />;
}

export function openLink(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  run(request('app:open-url-preview', { url: event.currentTarget.href }));
}

function Pieces({ pieces, onClient }: { pieces: Piece[]; onClient: MarkupProps['onClient'] }) {
  return pieces.map((piece, i) => {
    if (typeof piece === 'string') return <Fragment key={i}>{piece}</Fragment>;
    const inside = <Pieces pieces={piece.children} onClient={onClient} />;
    switch (piece.tag) {
      case 'link':
        return (
          <a key={i} href={piece.href} title={piece.href} onClick={openLink}>
            {inside}
          </a>
        );
      case 'client':
        return (
          <button key={i} className="link-btn" onClick={(event) => onClient?.(piece, event)}>
            {inside}
          </button>
        );
      case 'color':
        return (
          <span key={i} style={{ color: piece.color }}>
            {inside}
          </span>
        );
      case 'quote':
        return <blockquote key={i}>{inside}</blockquote>;
      case 'code':
        return <code key={i}>{inside}</code>;
      case 'center':
        return (
          <span key={i} className="centered">
            {inside}
          </span>
        );
      default:
        return <piece.tag key={i}>{inside}</piece.tag>;
    }
  });
}
