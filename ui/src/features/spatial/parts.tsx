import { openDialogWindow } from '../../actions/windows';
import { onEvent, quietly, request } from '../../backend/backend';
import { Store, useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { t } from '../../texts';
import type { Parts, Slots } from '../feature';
import type { SpatialState } from './channels';

// The names of the plugins that control where people stand, and the server of these people.
const leaders = new Store({ names: '', place: undefined as string | undefined });
function follow(state: SpatialState): void {
  const names = state.pluginLocked && state.enabled ? state.plugins.join(', ') : '';
  const place = state.pluginLocked && state.clients.length > 0 ? state.connectionId : undefined;
  const before = leaders.get();
  if (names !== before.names || place !== before.place) leaders.set({ names, place });
}
onEvent('voice:on-spatial-changed', follow);
quietly(request('voice:get-spatial-state').then(follow));

// A note that a plugin controls the places. It explains why the user may no longer hear some people.
function Led({ server }: Slots['voiceNote']) {
  const { names: name, place = server.id } = useStore(leaders);
  // If the user is connected to several servers, only one of them shows this note: the server on which the
  // user's microphone is on. If the microphone is off everywhere, it is the server on which the plugin has
  // placed people.
  const isHere = useStore(voice, (state) => (state?.microphoneConnectionId ?? place) === server.id);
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
