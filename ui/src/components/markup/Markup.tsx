import './markup.css';
import { Fragment, type MouseEvent, type ReactNode, useMemo } from 'react';
import { request } from '../../backend/backend';
import { readableColor } from '../../stores/colors';
import { run } from '../../stores/dialogs';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { theme } from '../../stores/theme';
import { OutsidePicture } from '../OutsidePicture';
import { t } from '../../texts';
import { askForPreview, useWebConsent } from '../webConsent';
import { parseLogLine, parseMarkup, type Piece } from './markup';

export interface ClientLink {
  clientId: number;
  uid: string;
}

interface MarkupProps {
  text: string;
  // Set `description` only if `text` is the description of a channel or a person, because only descriptions
  // may contain pictures. `connectionId` names the server that the text comes from.
  description?: { connectionId?: string };
  isOfServer?: boolean; // for a server's message to everybody
  isLog?: boolean;
  isStop?: boolean; // whether the user can reach the links with the Tab key
  onClient?: (client: ClientLink, event: MouseEvent) => void;
  // Returns the real name of a linked person, because the author of a text could write another name on the
  // link. undefined = the link is shown as plain text.
  nameOf?: (client: ClientLink) => string | undefined;
}

export function Markup({
  text,
  description,
  isOfServer = false,
  isLog = false,
  isStop = true,
  onClient,
  nameOf,
}: MarkupProps) {
  const kind = description ? 'description' : isOfServer ? 'server' : 'message';
  const pieces = useMemo(() => (isLog ? parseLogLine(text) : parseMarkup(text, kind)), [text, isLog, kind]);
  return (
    <Pieces
      pieces={pieces}
      tabIndex={isStop ? undefined : -1}
      connectionId={description?.connectionId}
      onClient={onClient}
      nameOf={nameOf}
    />
  );
}

export function openLink(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  run(request('app:open-external', event.currentTarget.href));
}

interface AskedPictureProps {
  url: string;
  connectionId: string | undefined;
  children: ReactNode;
}

function AskedPicture({ url, connectionId, children }: AskedPictureProps) {
  if (useWebConsent(url))
    return (
      <OutsidePicture url={url} alt="" connectionId={connectionId}>
        {children}
      </OutsidePicture>
    );
  return (
    <button className="link-btn" title={url} onClick={() => askForPreview(url)}>
      {t('linkPreview.picture', { host: new URL(url).host })}
    </button>
  );
}

function Colored({ color, children }: { color: string; children: ReactNode }) {
  useStore(theme);
  useStore(settings, ({ colorScheme }) => colorScheme);
  return <span style={{ color: readableColor(color) }}>{children}</span>;
}

interface PiecesProps {
  pieces: Piece[];
  tabIndex: number | undefined;
  connectionId: string | undefined;
  onClient: MarkupProps['onClient'];
  nameOf: MarkupProps['nameOf'];
}

function Pieces({ pieces, ...how }: PiecesProps) {
  const { tabIndex, connectionId, onClient, nameOf } = how;
  return pieces.map((piece, i) => {
    if (typeof piece === 'string') return <Fragment key={i}>{piece}</Fragment>;
    const inside = <Pieces pieces={piece.children} {...how} />;
    switch (piece.tag) {
      case 'link':
      case 'invitation':
        // `dir="auto"` keeps an address together. In right-to-left text, its parts could be reordered and
        // look like another address.
        return (
          <a key={i} dir="auto" tabIndex={tabIndex} href={piece.href} title={piece.href} onClick={openLink}>
            {piece.host ? <span className="link-words">{inside}</span> : inside}
            {piece.host && <span className="link-host"> ({piece.host})</span>}
          </a>
        );
      case 'client': {
        const name = nameOf?.(piece);
        if (nameOf && !name) return <Fragment key={i}>{inside}</Fragment>;
        return (
          <button
            key={i}
            tabIndex={tabIndex}
            className="link-btn"
            onClick={(event) => onClient?.(piece, event)}
          >
            {name ? <bdi>{name}</bdi> : inside}
          </button>
        );
      }
      case 'color':
        return (
          <Colored key={i} color={piece.color}>
            {inside}
          </Colored>
        );
      case 'size':
        return (
          <span key={i} style={{ fontSize: piece.pixels, lineHeight: 1.3 }}>
            {inside}
          </span>
        );
      case 'img':
        return (
          <AskedPicture key={i} url={piece.href} connectionId={connectionId}>
            {inside}
          </AskedPicture>
        );
      case 'hr':
        return <hr key={i} />;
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
