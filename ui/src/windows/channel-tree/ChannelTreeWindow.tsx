import './channelTreeWindow.css';
import { serveOtherWindows } from '../../actions/people';
import { TreePane } from '../tree/TreePane';
import { VoiceDock } from '../voice/VoiceDock';
import { WindowFrame } from '../../components/WindowFrame';
import { connections, startServers, tabName } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { startVoice } from '../../stores/voice';
import { t } from '../../texts';

startServers();
startVoice();
serveOtherWindows();

// The channel tree in its own window, for example beside a game. When this window closes, the tree is in the
// main window again.
export default function ChannelTreeWindow() {
  const { active, list } = useStore(connections);
  const tab = list.find(({ id }) => id === active?.id);
  return (
    <WindowFrame title={tab ? tabName(tab, list) : t('channelTree.title')} className="tree-window">
      {active ? <TreePane server={active} /> : <p className="hint tree-state">{t('status.none')}</p>}
      <VoiceDock />
    </WindowFrame>
  );
}
