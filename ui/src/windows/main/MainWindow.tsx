import './main.css';
import { type CSSProperties, useRef } from 'react';
import { hasEnded } from '../../backend/connection';
import { ChatArea } from '../chat/ChatArea';
import { Dialogs } from '../../components/Dialogs';
import { Guarded } from '../../components/Guarded';
import { useNarrow } from '../../components/useNarrow';
import { TreePane } from '../tree/TreePane';
import { VoiceDock } from '../voice/VoiceDock';
import { InfoPanel } from '../info/InfoPanel';
import {
  connections,
  type Server,
  type ServerStatus,
  startServers,
  type TreeView,
} from '../../stores/servers';
import { settings } from '../../stores/settings';
import { Store, useStore } from '../../stores/store';
import { startView, view } from '../../stores/view';
import { startVoice } from '../../stores/voice';
import { FeatureParts } from '../FeatureParts';
import { startMainPageTasks } from './mainPageTasks';
import { HoldUnread } from './closing';
import { Divider } from './Divider';
import { Jump } from './Jump';
import { isJumping } from './jumping';
import { MenuBar } from './MenuBar';
import { ServerTabs } from './ServerTabs';
import { StatusBar } from './StatusBar';
import { Toolbar } from './Toolbar';
import { Welcome } from './Welcome';

startServers();
startVoice();
startView();
startMainPageTasks();

// 0 means that the user has not changed the width. The default from the style sheet is used then.
const pixels = (width: number) => (width > 0 ? `${width}px` : undefined);

const noStatus = new Store<ServerStatus | null>(null);

const no = new Store(false);
const noTreeView = new Store<TreeView | null>(null);

// While the user watches a stream, the info panel is hidden, so that the stream has more space. The panel
// appears again when the user selects something else in the channel tree.
function useMakesRoom(server: Server | null): boolean {
  const isWatching = useStore(server?.isWatching ?? no);
  const selected = useStore<TreeView | null, unknown>(
    server?.treeView ?? noTreeView,
    (view) => view?.selected,
  );
  const before = useRef(selected);
  if (!isWatching) before.current = selected;
  return isWatching && selected === before.current;
}

export default function MainWindow() {
  const { active, list } = useStore(connections);
  const { treeWidth, infoWidth } = useStore(settings);
  const shown = useStore(view);
  const jumping = useStore(isJumping);
  const hasTabs = shown.showServerTabs && list.length > 0;
  const state = useStore(active?.status ?? noStatus, (status) => status?.state);
  // Whether to show the form for connecting instead of a server. It is shown if there is no server, or if the
  // first attempt to connect has failed. It stays visible while the user tries again.
  const wasThere = list.some((each) => each.id === active?.id && each.wasThere);
  const hasForm = useRef(false);
  hasForm.current =
    !active || (!wasThere && (hasEnded(state) || (state === 'connecting' && hasForm.current)));
  const server = hasForm.current ? null : active;
  // In a narrow window, the info panel is below the channel tree. There it takes no space from the stream. If it
  // appeared at the first click of a double click, the second one would hit the panel.
  const isBelowTree = useNarrow(860) && !shown.channelTreePoppedOut;
  const makesRoom = useMakesRoom(server) && !isBelowTree;
  const info = shown.showInfoPanel && !makesRoom && server;
  const classes = [
    'workspace',
    info && 'with-info',
    shown.showInfoPanel && makesRoom && 'makes-room',
    (shown.channelTreePoppedOut || !server) && 'without-tree',
    server && state !== 'connected' && 'lost',
  ];
  const widths = { '--tree-width': pixels(treeWidth), '--info-width': pixels(infoWidth) };
  return (
    <div className="app-shell">
      <MenuBar />
      <div className="head-row">
        <Guarded>{hasTabs && <ServerTabs />}</Guarded>
        <Guarded>{shown.showToolbar && <Toolbar hasTabs={hasTabs} />}</Guarded>
      </div>
      <main style={widths as CSSProperties} className={classes.filter(Boolean).join(' ')}>
        {server ? (
          <>
            <Guarded about={server}>{!shown.channelTreePoppedOut && <TreePane server={server} />}</Guarded>
            <div className="middle">
              <FeatureParts at="aboveChat" server={server} />
              <Guarded about={server}>
                <ChatArea server={server} />
              </Guarded>
            </div>
            <Guarded about={server}>{info && <InfoPanel key={server.id} server={server} />}</Guarded>
          </>
        ) : (
          <Welcome tab={active} />
        )}
        <Guarded>
          <VoiceDock />
        </Guarded>
        {server && !shown.channelTreePoppedOut && <Divider part="tree" />}
        {info && <Divider part="info" />}
      </main>
      <Guarded>{shown.showStatusBar && <StatusBar />}</Guarded>
      {jumping && active && <Jump key={active.id} server={active} />}
      <Dialogs />
      <HoldUnread />
    </div>
  );
}
