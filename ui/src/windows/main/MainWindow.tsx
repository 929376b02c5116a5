import './main.css';
import { useEffect } from 'react';
import { send } from '../../backend/backend';
import { ChatArea } from '../../components/chat/ChatArea';
import { Dialogs } from '../../components/Dialogs';
import { TreePane } from '../../components/tree/TreePane';
import { VoiceDock } from '../../components/voice/VoiceDock';
import { connections, startServers } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { startView, view } from '../../stores/view';
import { startVoice } from '../../stores/voice';
import { startMainPageTasks } from './mainPageTasks';
import { InfoPanel } from './InfoPanel';
import { MenuBar } from './MenuBar';
import { ServerTabs } from './ServerTabs';
import { StatusBar } from './StatusBar';
import { Toolbar } from './Toolbar';
import { Welcome } from './Welcome';

startServers();
startVoice();
startView();
startMainPageTasks();

let isShown = false;

export default function MainWindow() {
  const { active, list } = useStore(connections);
  const shown = useStore(view);
  // Only once: a new language draws the page anew while the user is in the settings.
  useEffect(() => {
    if (!isShown) send('app:focus-main-window');
    isShown = true;
  }, []);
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
