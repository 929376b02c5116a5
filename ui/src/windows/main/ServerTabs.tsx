import { AudioLines, Circle, CircleAlert, CircleDashed, Clock, Mail, Mic, Plus, X } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { disconnect, leave } from '../../actions/connect';
import { request } from '../../backend/backend';
import type { ConnectionState, ConnectionSummary } from '../../backend/connection';
import { neighbour, UnreadCount } from '../../components/tabs';
import { useCalmWords } from '../../components/useCalmRows';
import { isPrivate } from '../../stores/chat';
import { run } from '../../stores/dialogs';
import { activateServer, connections, serverById, tabName } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { namesText, t } from '../../texts';

const icons: Record<ConnectionState, typeof Clock> = {
  connected: Circle,
  connecting: CircleDashed,
  reconnecting: CircleDashed,
  disconnected: CircleAlert,
  error: CircleAlert,
};

// The icon for a connected server: a small filled dot. An empty circle would look like a radio button.
const dot = { fill: 'currentColor', strokeWidth: 0, viewBox: '-14 -14 52 52' };

const readable = 118; // pixels; if the tabs are narrower than this, the toolbar moves to a second line

export function ServerTabs() {
  const { list, active } = useStore(connections);
  // A server can change its name at any time, and the tabs would move. This is delayed while the user moves
  // the pointer over them. Otherwise they might open or close the wrong tab.
  const { shown, onPointerMove } = useCalmWords(
    list.map((each) => tabName(each, list)),
    list.map(({ id, address }) => `${id} ${address}`).join(),
  );

  // After the user has closed a tab with the Delete key, the new active tab gets the focus.
  const isClosing = useRef(false);
  useLayoutEffect(() => {
    if (isClosing.current && active) document.getElementById(`server-${active.id}`)?.focus();
    isClosing.current = false;
  }, [active?.id]);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === 'Delete' && active) {
      isClosing.current = true;
      const isLeft = leave(active.id);
      run(isLeft.then((hasGone) => void (isClosing.current &&= hasGone)));
      return;
    }
    const at = list.findIndex(({ id }) => id === active?.id);
    const next = neighbour(list, at, event);
    if (!next) return;
    document.getElementById(`server-${next.id}`)?.focus();
    run(activateServer(next.id));
  }

  return (
    <div className="server-tabs" style={{ flexBasis: list.length * readable }}>
      <div
        role="tablist"
        aria-label={t('serverTabs.label')}
        onKeyDown={onKeyDown}
        onPointerMove={onPointerMove}
      >
        {list.map((each, i) => (
          <ServerTab key={each.id} summary={each} isActive={each.id === active?.id} label={shown[i]!} />
        ))}
      </div>
      <button
        className="icon-btn"
        aria-label={t('toolbar.connect')}
        title={t('toolbar.connect')}
        onClick={() => run(request('app:open-connect-window'))}
      >
        <Plus size={15} />
      </button>
    </div>
  );
}

interface ServerTabProps {
  summary: ConnectionSummary;
  isActive: boolean;
  label: string;
}

function ServerTab({ summary, isActive, label }: ServerTabProps) {
  const { id, state, away, awayMessage } = summary;
  const server = serverById(id)!;
  const unread = useStore(server.chat.state, () => server.chat.unread());
  const privates = useStore(server.chat.state, () => server.chat.unread(isPrivate));
  const hasMicrophone = useStore(voice, (now) => now?.microphoneConnectionId === id);
  // The names of people who are talking on this server. They are only shown while another server's tab is
  // active.
  const talking = useStore(server.tree.talking, (ids) =>
    isActive || state !== 'connected'
      ? ''
      : namesText([...ids].flatMap((each) => server.tree.client(each)?.meta.nickname ?? [])),
  );
  const Icon = away ? Clock : talking ? AudioLines : icons[state];
  const status = [
    t(`connection.${state}`),
    away && t('person.away'),
    awayMessage,
    talking && `${t('person.talking')}: ${talking}`,
  ]
    .filter(Boolean)
    .join(', ');
  return (
    <div
      className={`server-tab ${isActive ? 'active' : ''} ${state} ${talking ? 'talking' : ''}`}
      role="none"
    >
      <button
        id={`server-${id}`}
        role="tab"
        aria-selected={isActive}
        tabIndex={isActive ? 0 : -1}
        title={`${label}: ${status}`}
        onClick={() => run(activateServer(id))}
      >
        <Icon size={14} role="img" aria-label={status} {...(Icon === Circle && dot)} />
        <span dir="auto">{label}</span>
        {/* The icons of a tab always take up space, even if there are none. Otherwise a new icon would move
            the × of the next tab under the pointer. */}
        <span className="signs">
          {hasMicrophone && <Mic size={13} role="img" aria-label={t('serverTabs.microphone')} />}
          {/* If there are unread private messages, only these are counted. They are more urgent than messages
              to a whole channel. */}
          {!isActive && privates > 0 ? (
            <>
              <Mail className="private" size={11} />
              <UnreadCount count={privates} label={t('serverTabs.private', { count: privates })} />
            </>
          ) : (
            <UnreadCount count={isActive ? 0 : unread} />
          )}
        </span>
      </button>
      {/* The close button is for the mouse only: keyboard users press Delete. */}
      <button
        className="close"
        tabIndex={-1}
        aria-hidden
        title={t('serverTabs.close', { name: label })}
        onClick={(event) => disconnect(id, event)}
      >
        <X size={13} />
      </button>
    </div>
  );
}
