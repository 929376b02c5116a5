import { onEvent } from '../../backend/backend';
import type { ConnectionState } from '../../backend/connection';
import type { VoiceState } from '../../backend/voice';
import { isPrivate } from '../../stores/chat';
import { onLetTalk } from '../../stores/letTalk';
import { isMutedForMe } from '../../stores/localAudio';
import { runThrottled } from '../../stores/runThrottled';
import { recording } from '../../stores/recording';
import { isRead, type Server, serverById } from '../../stores/servers';
import { settings } from '../../stores/settings';
import { areFilesWaiting } from '../../stores/transfers';
import type { Play } from './play';

// The sound for each reason of a disconnect. Reason 3 is a lost connection. The other reasons come from the
// server.
const lost = 3;
const removals: Record<number, string> = {
  [lost]: 'connection.disconnected.timeout',
  5: 'server.kicked',
  6: 'connection.banned',
};

const whisperPause = 5_000; // milliseconds without a whisper until the next one has a sound again

// Plays a sound for each event. For many events, the backend tells which sound to play. For all others, this
// function chooses the sound.
export function followSoundEvents(play: Play): void {
  onEvent('connection:on-sound-event', ({ key, connectionId }) => {
    const source = `${connectionId} ${serverById(connectionId)?.tree.self.get()?.parentId}`;
    // `runThrottled` waits until the list of transfers is up to date.
    if (key.startsWith('file.')) runThrottled(() => areFilesWaiting() || play(key, source));
    else play(key, source);
  });
  onEvent('connection:on-poke', ({ connectionId, invokerId, invokerUid }) =>
    play('user.poked.self', invokerUid || `${connectionId} ${invokerId}`),
  );
  onEvent('chat:on-message', ({ own, connectionId, channelId }) => {
    const server = serverById(connectionId);
    const isSeen = server && !isPrivate(channelId) && isRead(server, channelId);
    if (own) play('message.sent');
    else if (!isSeen) play('message.received');
  });
  onEvent('voice:on-whisper-error', ({ code }) =>
    play(code === 'too_many_targets' ? 'whisper.target.tooMany' : 'whisper.target.missing'),
  );
  followConnections(play);
  followSwitches(play);
  onLetTalk(() => play('microphone.activated'));
  followWhispers(play);
  followRecordings(play);
}

function followConnections(play: Play): void {
  const states = new Map<string, ConnectionState>();
  onEvent('connection:on-disconnect-notice', ({ connectionId: id, reasonId }) => {
    if (states.get(id) !== 'connected') return;
    states.set(id, 'disconnected');
    play(removals[reasonId ?? lost] ?? 'connection.disconnected');
  });
  onEvent('connection:on-state-changed', ({ connectionId: id, state }) => {
    const before = states.get(id);
    states.set(id, state);
    // The previous state is unknown if the connection already existed when the page was loaded. The first
    // event then only tells the current state, so there is no sound.
    if (!before || state === before) return;
    if (state === 'connected') play('connection.connected');
    else if (state === 'error' && before === 'connecting') play('connection.refused');
    else if (state !== 'connecting' && before === 'connected') play('connection.disconnected');
  });
}

function followSwitches(play: Play): void {
  let before: VoiceState | null = null;
  let place: string | null = null;
  // Each server has its own mute switches. When the user activates another server's tab, the switches change,
  // but the user has not muted or unmuted anything. So store that server's switches in `before`. The next
  // event then shows no difference, and no sound is played.
  onEvent('connection:on-connections-changed', ({ activeConnectionId, microphone }) => {
    if (before && activeConnectionId !== place) before = { ...before, ...microphone };
    place = activeConnectionId;
  });
  onEvent('voice:on-state-changed', (now) => {
    // Muting the sound also mutes the microphone, so only the sound is announced.
    if (before && now.deafened !== before.deafened) play(now.deafened ? 'sound.muted' : 'sound.activated');
    else if (before && now.muted !== before.muted)
      play(now.muted ? 'microphone.muted' : 'microphone.activated');
    before = now;
  });
}

function followWhispers(play: Play): void {
  const heard = new Map<string, number>();
  onEvent('connection:on-talking-changed', ({ connectionId, clientId, whispering }) => {
    const person = serverById(connectionId)?.tree.client(`u-${clientId}`);
    if (!whispering || person?.meta.isSelf || isMutedForMe(settings.get(), person?.meta.uid)) return;
    const who = `${connectionId} ${clientId}`;
    const now = performance.now();
    if (now - (heard.get(who) ?? -whisperPause) >= whisperPause) play('whisper.received');
    heard.set(who, now);
  });
}

const recordingPause = 20_000; // milliseconds between two warnings about recordings on the same server

// Announces when the user starts or stops recording. Also warns them when somebody else records in their
// channel: when the recording begins, or when the user enters the channel. If the last warning was only just
// before, the next one waits, and comes if somebody still records then.
function followRecordings(play: Play): void {
  let isOn = recording.get() !== null;
  recording.subscribe(() => {
    if (isOn === (recording.get() !== null)) return;
    isOn = !isOn;
    play(isOn ? 'recording.started' : 'recording.stopped');
  });
  // For each server: the id of the channel in which the user was warned of a recording that is still going on,
  // otherwise ''.
  const known = new WeakMap<Server, string>();
  const warnedAt = new WeakMap<Server, number>();
  const waiting = new WeakSet<Server>();
  const look = ({ connectionId }: { connectionId: string }) =>
    runThrottled(() => {
      const server = serverById(connectionId);
      const self = server?.tree.self.get();
      if (!server || !self) return;
      const channel = server.tree.channel(self.parentId);
      const isRecorded = channel?.children.some(
        (id) => id !== self.id && server.tree.client(id)?.flags.includes('recording'),
      );
      if (!isRecorded) known.set(server, '');
      if (!isRecorded || known.get(server) === self.parentId || waiting.has(server)) return;
      const rest = (warnedAt.get(server) ?? -Infinity) + recordingPause - performance.now();
      if (rest > 0) {
        waiting.add(server);
        setTimeout(() => (waiting.delete(server), look({ connectionId })), rest);
        return;
      }
      known.set(server, self.parentId);
      warnedAt.set(server, performance.now());
      play('recording.active');
    });
  onEvent('connection:on-tree-changed', look);
  onEvent('connection:on-tree-patched', look);
}
