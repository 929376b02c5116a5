import type { ClientNode } from '../backend/tree';
import { connections, type Server, serverById } from './servers';
import { voice } from './voice';

const answered = 60_000; // ms; after this time the user no longer expects an answer to their request to talk

// Milliseconds. If the user gets the right to talk this soon after entering a channel, the channel is the
// reason, and nobody has given them the right.
const settling = 2_000;

const asked = new WeakMap<Server, number>(); // when the user last asked for the right to talk, by server
export const noteTalkWanted = (server: Server): void => void asked.set(server, Date.now());

// Whether everybody in the user's channel on this server hears their microphone, without any key.
export function isHeardOn({ id, tree }: Server): boolean {
  const state = voice.get();
  if (state?.microphoneConnectionId !== id || state.pushToTalk || !tree.self.get()?.meta.canTalk)
    return false;
  return !state.whisperLists.some(({ connectionId }) => connectionId === id);
}

// Calls `tell` when somebody gives the user the right to talk while their microphone is on. The user may not
// expect that others suddenly hear their room. There is no call if the user has just asked for the right.
export function onLetTalk(tell: () => void): void {
  const followed = new WeakSet<Server>();
  const follow = () => {
    for (const { id } of connections.get().list) {
      const server = serverById(id);
      if (!server || followed.has(server)) continue;
      followed.add(server);
      followTalkPower(server, tell);
    }
  };
  connections.subscribe(follow);
  follow();
}

function followTalkPower(server: Server, tell: () => void): void {
  const { self } = server.tree;
  const hasAsked = (me: ClientNode | null) => me?.flags.includes('talk-request') ?? false;
  let movedAt = -Infinity;
  let before = self.get();
  self.subscribe(() => {
    const [was, now] = [before, self.get()];
    before = now;
    if (!hasAsked(was) && hasAsked(now)) noteTalkWanted(server);
    if (was?.parentId !== now?.parentId) movedAt = Date.now();
    if (!was || !now?.meta.canTalk || was.meta.canTalk || Date.now() - movedAt < settling) return;
    if (isHeardOn(server) && Date.now() - (asked.get(server) ?? -Infinity) > answered) tell();
  });
}
