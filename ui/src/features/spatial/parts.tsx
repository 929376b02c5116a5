import { openDialogWindow } from '../../actions/windows';
import { onEvent, quietly, request } from '../../backend/backend';
import { Store, useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { t } from '../../texts';
import type { Parts, Places } from '../feature';
import type { SpatialState } from './channels';

const leaders = new Store(''); // the names of the plugins that lead
const follow = (state: SpatialState) =>
  leaders.set(state.pluginLocked && state.enabled ? state.plugins.join(', ') : '');
onEvent('voice:on-spatial-changed', follow);
quietly(request('voice:get-spatial-state').then(follow));

// Whoever hears somebody no longer learns why.
function Led({ server }: Places['voiceNote']) {
  const name = useStore(leaders);
  const isHere = useStore(voice, (state) => (state?.microphoneConnectionId ?? server.id) === server.id);
  if (!name || !isHere) return null;
  return (
    <p className="hint">
      {t('spatial.led', { name })}{' '}
      <button className="link-btn" onClick={() => openDialogWindow('spatial-3d')}>
        {t('window.spatial3d')}
      </button>
    </p>
  );
}

export default { voiceNote: Led } satisfies Parts;
