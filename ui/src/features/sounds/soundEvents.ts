import { onEvent } from '../../backend/backend';
import type { ConnectionState } from '../../backend/connection';
import type { VoiceState } from '../../backend/voice';
import { isPrivate } from '../../stores/chat';
import { onLetTalk } from '../../stores/letTalk';
import { paced } from '../../stores/paced';
import { recording } from '../../stores/recording';
import { isRead, type Server, serverById } from '../../stores/servers';

type Play = (key: string) => void;

// What a server says to who is sent away; whoever has lost the connection hears nothing from it.
const lost = 3;
const removals: Record<number, string> = {
  [lost]: 'connection.disconnected.timeout',
  5: 'server.kicked',
  6: 'connection.banned',
};

const whisperPause = 5_000; // milliseconds after which somebody's whisper is a new one

// Everything that has a sound: the backend names much of it, the rest follows from other events.
export function followSoundEvents(play: Play): void {
  onEvent('connection:on-sound-event', ({ key }) => play(key));
  onEvent('connection:on-poke', () => play('user.poked.self'));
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
    // What the page has not seen begin was there before it.
    if (!before || state === before) return;
    if (state === 'connected') play('connection.connected');
    else if (state === 'error' && before === 'connecting') play('connection.refused');
    else if (state !== 'connecting' && before === 'connected') play('connection.disconnected');
  });
}

function followSwitches(play: Play): void {
  let before: VoiceState | null = null;
  let place: string | null = null;
  // The sound may be off on one server and on on the next: who looks there has switched nothing.
  onEvent('connection:on-connections-changed', ({ activeConnectionId, microphone }) => {
    if (before && activeConnectionId !== place) before = { ...before, ...microphone };
    place = activeConnectionId;
  });
  onEvent('voice:on-state-changed', (now) => {
    // Whoever mutes the sound mutes the microphone with it.
    if (before && now.deafened !== before.deafened) play(now.deafened ? 'sound.muted' : 'sound.activated');
    else if (before && now.muted !== before.muted)
      play(now.muted ? 'microphone.muted' : 'microphone.activated');
    before = now;
  });
}

function followWhispers(play: Play): void {
  const heard = new Map<string, number>();
  onEvent('connection:on-talking-changed', ({ connectionId, clientId, whispering }) => {
    const isOwn = serverById(connectionId)?.tree.self.get()?.id === `u-${clientId}`;
    if (!whispering || isOwn) return;
    const who = `${connectionId} ${clientId}`;
    const now = performance.now();
    if (now - (heard.get(who) ?? -whisperPause) >= whisperPause) play('whisper.received');
    heard.set(who, now);
  });
}

// Somebody else records where the user is: he should know, whether he comes or the other one begins.
function followRecordings(play: Play): void {
  let isOn = recording.get() !== null;
  recording.subscribe(() => {
    if (isOn === (recording.get() !== null)) return;
    isOn = !isOn;
    play(isOn ? 'recording.started' : 'recording.stopped');
  });
  const known = new WeakMap<Server, string>(); // the channel in which somebody records
  const look = ({ connectionId }: { connectionId: string }) =>
    paced(() => {
      const server = serverById(connectionId);
      const self = server?.tree.self.get();
      if (!server || !self) return;
      const channel = server.tree.channel(self.parentId);
      const isRecorded = channel?.children.some(
        (id) => id !== self.id && server.tree.client(id)?.flags.includes('recording'),
      );
      const before = known.get(server);
      known.set(server, isRecorded ? self.parentId : '');
      if (isRecorded && before !== self.parentId) play('recording.active');
    });
  onEvent('connection:on-tree-changed', look);
  onEvent('connection:on-tree-patched', look);
}
