import './voiceDock.css';
import { AudioLines, Hand, Mic, MicOff, TriangleAlert, Volume2, VolumeX } from 'lucide-react';
import { bindingLabel } from '../../actions/hotkeys';
import { request } from '../../backend/backend';
import type { VoiceState, WhisperList } from '../../backend/records';
import { run } from '../../stores/dialogs';
import { connections, openMicrophone, type Server } from '../../stores/servers';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { type MicrophoneStatus, microphoneStatus, setDeafened, setMuted, voice } from '../../stores/voice';
import { t } from '../../texts';

const icons: Record<MicrophoneStatus, typeof Mic> = {
  unknown: MicOff,
  failed: TriangleAlert,
  muted: MicOff,
  elsewhere: TriangleAlert,
  talking: AudioLines,
  open: Mic,
  'waiting-for-key': Hand,
};

// Says at every moment what becomes of the user's words: heard here, heard on another server, or not at all.
export function VoiceDock() {
  const state = useStore(voice);
  const { active, list } = useStore(connections);
  const status = microphoneStatus(state);
  const connected = list.some((each) => each.state === 'connected');
  const { pushToTalkKey } = useStore(settings);
  const Icon = icons[status];

  return (
    <section className={`voice-dock ${connected ? status : 'idle'}`} aria-label={t('voice.dock')}>
      <Icon size={18} className="voice-dock-icon" />
      <div className="voice-dock-text">
        <strong role="status">
          {connected || status === 'failed'
            ? statusText(status, state, pushToTalkKey)
            : t('voice.status.idle')}
        </strong>
        {active &&
          (state?.whisperList ? (
            <OnlyFor server={active} list={state.whisperList} />
          ) : (
            <Place server={active} />
          ))}
      </div>
      <button
        className="voice-switch"
        aria-pressed={state?.muted ?? false}
        title={t(state?.muted ? 'voice.unmute' : 'voice.mute')}
        aria-label={t('voice.muted')}
        disabled={!state}
        onClick={() => run(setMuted(!state!.muted))}
      >
        {state?.muted ? <MicOff size={18} /> : <Mic size={18} />}
      </button>
      <button
        className="voice-switch"
        aria-pressed={state?.deafened ?? false}
        title={t(state?.deafened ? 'voice.undeafen' : 'voice.deafen')}
        aria-label={t('voice.deafened')}
        disabled={!state}
        onClick={() => run(setDeafened(!state!.deafened))}
      >
        {state?.deafened ? <VolumeX size={18} /> : <Volume2 size={18} />}
      </button>
    </section>
  );
}

function statusText(status: MicrophoneStatus, state: VoiceState | null, key: string): string {
  const elsewhere = openMicrophone();
  if (status === 'elsewhere' && elsewhere) return t('voice.status.elsewhereNamed', { server: elsewhere });
  if (status === 'failed') return state?.audioError ?? '';
  if (status !== 'waiting-for-key') return t(`voice.status.${status}`);
  return key ? t('voice.status.holdKey', { key: bindingLabel(key) }) : t('voice.status.noKey');
}

function Place({ server }: { server: Server }) {
  const self = useStore(server.tree.self);
  if (!self) return null;
  const channel = server.tree.get(self.parentId)?.name ?? '';
  return (
    <span className="voice-dock-place" title={`${self.meta.nickname} · ${channel}`}>
      {self.meta.nickname} · {channel}
    </span>
  );
}

// Whoever speaks to a few must not forget it.
function OnlyFor({ server: { tree }, list }: { server: Server; list: WhisperList }) {
  useStore(tree.shape); // they may leave
  const nodes = [...list.clientIds.map((id) => `u-${id}`), ...list.channelIds.map((id) => `ch-${id}`)];
  const names = nodes.map((id) => tree.client(id)?.meta.nickname ?? tree.get(id)?.name).filter(Boolean);
  return (
    <>
      <span className="voice-dock-only" title={names.join(', ')}>
        {names.length > 0 ? t('voice.onlyFor', { names: names.join(', ') }) : t('voice.forNobody')}
      </span>
      <button
        className="link-btn"
        onClick={() => run(request('voice:set-whisper-list', { clientIds: [], channelIds: [] }))}
      >
        {t('voice.forAll')}
      </button>
    </>
  );
}
