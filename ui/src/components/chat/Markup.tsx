import './markup.css';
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
  isStop?: boolean; // the Tab key stops at each link
  onClient?: (client: ClientLink, event: MouseEvent) => void;
}

export function Markup({ text, isLog = false, isStop = true, onClient }: MarkupProps) {
  const pieces = useMemo(() => (isLog ? parseLogLine(text) : parseMarkup(text)), [text, isLog]);
  return <Pieces pieces={pieces} tabIndex={isStop ? undefined : -1} onClient={onClient} />;
}

export function openLink(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  run(request('app:open-external', event.currentTarget.href));
}

interface PiecesProps {
  pieces: Piece[];
  tabIndex: number | undefined;
  onClient: MarkupProps['onClient'];
}

function Pieces({ pieces, tabIndex, onClient }: PiecesProps) {
  return pieces.map((piece, i) => {
    if (typeof piece === 'string') return <Fragment key={i}>{piece}</Fragment>;
    const inside = <Pieces pieces={piece.children} tabIndex={tabIndex} onClient={onClient} />;
    switch (piece.tag) {
      case 'link':
        return (
          <a key={i} tabIndex={tabIndex} href={piece.href} title={piece.href} onClick={openLink}>
            {inside}
          </a>
        );
      case 'client':
        return (
          <button
            key={i}
            tabIndex={tabIndex}
            className="link-btn"
            onClick={(event) => onClient?.(piece, event)}
          >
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
