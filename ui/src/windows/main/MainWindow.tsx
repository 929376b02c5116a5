import './main.css';
import { type CSSProperties, lazy, Suspense } from 'react';
import { ChatArea } from '../chat/ChatArea';
import { Dialogs } from '../../components/Dialogs';
import { Guarded } from '../../components/Guarded';
import { TreePane } from '../tree/TreePane';
import { VoiceDock } from '../voice/VoiceDock';
import { InfoPanel } from '../info/InfoPanel';
import { connections, type ServerStatus, startServers } from '../../stores/servers';
import { settings } from '../../stores/settings';
import { Store, useStore } from '../../stores/store';
import { startView, view } from '../../stores/view';
import { startVoice } from '../../stores/voice';
import { Added } from '../Added';
import { startMainPageTasks } from './mainPageTasks';
import { Divider } from './Divider';
import { isJumping } from './jumping';
import { MenuBar } from './MenuBar';
import { ServerTabs } from './ServerTabs';
import { StatusBar } from './StatusBar';
import { Toolbar } from './Toolbar';
import { useOwnPlace } from './useOwnPlace';
import { Welcome } from './Welcome';

startServers();
startVoice();
startView();
startMainPageTasks();

// No value of its own: the style sheet knows the usual one.
const pixels = (width: number) => (width > 0 ? `${width}px` : undefined);

const noStatus = new Store<ServerStatus | null>(null);

const Jump = lazy(() => import('./Jump'));

export default function MainWindow() {
  const { active, list } = useStore(connections);
  const { treeWidth, infoWidth } = useStore(settings);
  const shown = useStore(view);
  const jumping = useStore(isJumping);
  const info = shown.showInfoPanel && active;
  const hasTabs = shown.showServerTabs && list.length > 0;
  const isLost = useStore(active?.status ?? noStatus, (status) => status?.state !== 'connected');
  useOwnPlace(active);
  const widths = { '--tree-width': pixels(treeWidth), '--info-width': pixels(infoWidth) };
  return (
    <div className="app-shell">
      <MenuBar />
      <div className="head-row">
        <Guarded>{hasTabs && <ServerTabs />}</Guarded>
        <Guarded>{shown.showToolbar && <Toolbar hasTabs={hasTabs} />}</Guarded>
      </div>
      <main
        style={widths as CSSProperties}
        className={`workspace ${info ? 'with-info' : ''} ${shown.channelTreePoppedOut || !active ? 'without-tree' : ''} ${active && isLost ? 'lost' : ''}`}
      >
        {active ? (
          <>
            <Guarded about={active}>{!shown.channelTreePoppedOut && <TreePane server={active} />}</Guarded>
            <div className="middle">
              <Added at="aboveChat" server={active} />
              <Guarded about={active}>
                <ChatArea server={active} />
              </Guarded>
            </div>
            <Guarded about={active}>{info && <InfoPanel key={active.id} server={active} />}</Guarded>
          </>
        ) : (
          <Welcome />
        )}
        <Guarded>
          <VoiceDock />
        </Guarded>
        {active && !shown.channelTreePoppedOut && <Divider part="tree" />}
        {info && <Divider part="info" />}
      </main>
      <Guarded>{shown.showStatusBar && <StatusBar />}</Guarded>
      <Suspense>{jumping && active && <Jump key={active.id} server={active} />}</Suspense>
      <Dialogs />
    </div>
  );
}
