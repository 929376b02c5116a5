import './main.css';
import { PictureInPicture2, RefreshCw } from 'lucide-react';
import { useEffect } from 'react';
import { connect } from '../../actions/connect';
import { request, send } from '../../backend/backend';
import { ChatArea } from '../../components/chat/ChatArea';
import { Dialogs } from '../../components/Dialogs';
import { ChannelTreeView } from '../../components/tree/ChannelTreeView';
import { VoiceDock } from '../../components/voice/VoiceDock';
import { run } from '../../stores/dialogs';
import { connections, type Server, startServers } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { popTreeOut, startView, view } from '../../stores/view';
import { startVoice } from '../../stores/voice';
import { t } from '../../texts';
import { startDuties } from './duties';
import { InfoPanel } from './InfoPanel';
import { MenuBar } from './MenuBar';
import { ServerTabs } from './ServerTabs';
import { StatusBar } from './StatusBar';
import { Toolbar } from './Toolbar';
import { Welcome } from './Welcome';

startServers();
startVoice();
startView();
startDuties();

export default function MainWindow() {
  const { active, list } = useStore(connections);
  const shown = useStore(view);
  useEffect(() => send('app:focus-main-window'), []);
  const info = shown.showInfoPanel && active;
  return (
    <div className="app-shell">
      <MenuBar />
      {shown.showToolbar && <Toolbar />}
      {shown.showServerTabs && list.length > 0 && <ServerTabs />}
      <main
        className={`workspace ${info ? 'with-info' : ''} ${shown.channelTreePoppedOut || !active ? 'without-tree' : ''}`}
      >
        {active ? (
          <>
            {!shown.channelTreePoppedOut && <TreePane server={active} />}
            <ChatArea server={active} />
            {info && <InfoPanel server={active} />}
          </>
        ) : (
          <Welcome />
        )}
        <VoiceDock />
      </main>
      {shown.showStatusBar && <StatusBar />}
      <Dialogs />
    </div>
  );
}

function TreePane({ server }: { server: Server }) {
  const state = useStore(server.status, (status) => status.state);
  const error = useStore(server.status, (status) => status.error);
  const shape = useStore(server.tree.shape);
  const isEmpty = shape === 0 || !server.tree.get('server-root');
  return (
    <section className="channel-tree-pane">
      <button
        className="icon-btn pop-out"
        aria-label={t('menu.treeWindow')}
        title={t('menu.treeWindow')}
        onClick={() => popTreeOut(true)}
      >
        <PictureInPicture2 size={14} />
      </button>
      {isEmpty || state === 'error' || state === 'disconnected' ? (
        <div className="tree-state">
          <strong>{t(`connection.${state}`)}</strong>
          {error && <p className="failure">{error}</p>}
          {(state === 'error' || state === 'disconnected') && <Retry server={server} />}
        </div>
      ) : (
        <ChannelTreeView key={server.id} server={server} />
      )}
    </section>
  );
}

function Retry({ server }: { server: Server }) {
  return (
    <div className="info-buttons">
      <button
        className="kq-btn kq-btn-primary"
        onClick={() => run(connect({ address: server.address, reconnect: server.id }))}
      >
        <RefreshCw size={14} />
        {t('connection.retry')}
      </button>
      <button
        className="kq-btn"
        onClick={() => run(request('connection:disconnect', { connectionId: server.id }))}
      >
        {t('common.close')}
      </button>
    </div>
  );
}
