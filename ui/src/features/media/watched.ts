import { onEvent, quietly, request } from '../../backend/backend';
import { showNotice } from '../../stores/dialogs';
import { onServer, type Server, serverById } from '../../stores/servers';
import { Store } from '../../stores/store';
import { t } from '../../texts';
import type { Broadcast } from './channels';
import { isTooLarge } from './keyPictures';
import { type PlayedSound, playSound } from './playSound';
import { hasSession, onTrack, sessionOf } from './sessions';
import { whyRefused } from './streamGuard';

// A camera or screen of another person that the user watches, or has asked to watch.
export interface Watched {
  server: Server;
  broadcast: Broadcast;
  picture: MediaStream | null; // null = it has not arrived yet
  volume: number | null; // percent; null = it has no sound
  isPoppedOut?: boolean; // the picture is in a window of its own
}

export const watched = new Store<Watched[]>([]);
const sounds = new Map<string, PlayedSound>();
// one timer for each requested stream: if no picture has arrived when it ends, the user stops watching the
// stream
const deadlines = new Map<string, number>();

const broadcasts = new WeakMap<Server, Store<Broadcast[]>>();

// What people in the user's channel share.
export function broadcastsOf(server: Server): Store<Broadcast[]> {
  let list = broadcasts.get(server);
  if (!list) {
    broadcasts.set(server, (list = new Store<Broadcast[]>([])));
    const known = list;
    quietly(request('media:list-broadcasts', onServer(server)).then((now) => known.set(now ?? [])));
  }
  return list;
}

const isSame = (a: Broadcast, b: Broadcast) => a.broadcastId === b.broadcastId && a.type === b.type;
const keyOf = (server: Server, stream: string) => `${server.id} ${stream}`;
const find = (server: Server, stream: string) =>
  watched.get().find((each) => each.server === server && String(each.broadcast.broadcastId) === stream);

export const isWatched = (server: Server, { broadcastId }: Broadcast) => !!find(server, String(broadcastId));

export async function watch(server: Server, broadcast: Broadcast): Promise<void> {
  if (isWatched(server, broadcast)) return;
  watched.set([...watched.get(), { server, broadcast, picture: null, volume: null }]);
  await receive(server, broadcast);
}

async function receive(server: Server, broadcast: Broadcast): Promise<void> {
  const { broadcastId, type } = broadcast;
  const session = sessionOf(server);
  let hasJoined = false;
  const join = async () => {
    await request('media:join-broadcast', { ...onServer(server), broadcastId, type });
    hasJoined = true;
  };
  try {
    await session.watch(type === 1 ? ['video', 'audio'] : ['video'], join);
    const key = keyOf(server, String(broadcastId));
    clearTimeout(deadlines.get(key));
    deadlines.set(
      key,
      window.setTimeout(() => giveUp(server, broadcast), longestWait),
    );
  } catch (error) {
    // Ignores the error if the user has stopped watching the stream, or if a new WebRTC session has already
    // requested the stream again.
    if (!find(server, String(broadcastId)) || sessionOf(server) !== session) return;
    drop(server, broadcast);
    const tell = () => request('media:leave-broadcast', { ...onServer(server), broadcastId, type });
    quietly(session.leave(String(broadcastId), hasJoined ? tell : undefined));
    throw error;
  }
}

export async function leave(server: Server, broadcast: Broadcast): Promise<void> {
  drop(server, broadcast);
  const { broadcastId, type } = broadcast;
  const tell = () => request('media:leave-broadcast', { ...onServer(server), broadcastId, type });
  if (hasSession(server)) await sessionOf(server).leave(String(broadcastId), tell);
}

const tellEnd = ({ nickname = '' }: Broadcast) => showNotice(t('media.watchEnded', { name: nickname }));

const longestWait = 10_000; // ms for the first picture
function giveUp(server: Server, broadcast: Broadcast): void {
  const one = watched.get().find((each) => each.server === server && each.broadcast === broadcast);
  if (!one || one.picture) return;
  quietly(leave(server, broadcast));
  tellEnd(broadcast);
}

// Returns why the pictures must not be shown, as the key of the text for the user. undefined = they can be shown.
function reasonToLeave({ picture }: Watched) {
  const [track] = picture?.getVideoTracks() ?? [];
  return track && (whyRefused(track) ?? (isTooLarge(track.getSettings()) ? 'media.tooLarge' : undefined));
}

// Checks a stream's pictures each second, as long as the user is watching. If they become too large, they would
// fill the memory, so the stream is stopped.
function followSize(picture: MediaStream): void {
  const one = watched.get().find((each) => each.picture === picture);
  if (!one) return;
  const reason = reasonToLeave(one);
  if (!reason) return void window.setTimeout(() => followSize(picture), 1000);
  quietly(leave(one.server, one.broadcast));
  showNotice(t(reason, { name: one.broadcast.nickname ?? '' }));
}

function drop(server: Server, broadcast: Broadcast): void {
  watched.set(watched.get().filter((each) => each.server !== server || !isSame(each.broadcast, broadcast)));
  const key = keyOf(server, String(broadcast.broadcastId));
  clearTimeout(deadlines.get(key));
  deadlines.delete(key);
  sounds.get(key)?.end();
  sounds.delete(key);
}

const replace = (one: Watched, part: Partial<Watched>) =>
  watched.set(watched.get().map((each) => (each === one ? { ...one, ...part } : each)));

// Identifies a person and what they share. It uses the unique id, if known, because the client number may
// belong to another person after the next login.
const sourceOf = (server: Server, { uniqueId, clientId, type }: Broadcast) =>
  `${server.id} ${uniqueId || clientId} ${type}`;

export function setPoppedOut(picture: MediaStream, isPoppedOut: boolean): void {
  const one = watched.get().find((each) => each.picture === picture);
  if (one) replace(one, { isPoppedOut });
}

// the volumes that the user has set, by person and kind of stream (see `sourceOf`)
const volumes = new Map<string, number>();
export function setVolume(one: Watched, volume: number): void {
  sounds.get(keyOf(one.server, String(one.broadcast.broadcastId)))?.setVolume(volume);
  volumes.set(sourceOf(one.server, one.broadcast), volume);
  replace(one, { volume });
}

// Handles a new track from the server. If it belongs to a stream that the user is not watching, the track is
// refused. Otherwise the browser would decode it, although nobody sees it.
function take(server: Server, stream: string, track: MediaStreamTrack): void {
  const one = find(server, stream);
  if (!one) return quietly(sessionOf(server).leave(stream));
  if (track.kind === 'audio') {
    const key = keyOf(server, stream);
    sounds.get(key)?.end();
    const sound = playSound(server, track);
    sounds.set(key, sound);
    const volume = volumes.get(sourceOf(server, one.broadcast)) ?? 100;
    sound.setVolume(volume);
    replace(one, { volume });
    return;
  }
  const picture = new MediaStream([track]);
  replace(one, { picture, isPoppedOut: false });
  followSize(picture);
}

// The times at which streams have ended while the user was watching them, by person and kind of stream (see
// `sourceOf`). Often only a connection was lost. So if the same person shares again within 30 s, the new
// stream opens by itself.
const expectedBack = new Map<string, number>();
const patience = 30_000; // ms in which a new stream of the same person opens by itself
function expectBack(server: Server, broadcast: Broadcast): void {
  drop(server, broadcast);
  expectedBack.set(sourceOf(server, broadcast), performance.now());
}

async function followList(server: Server): Promise<void> {
  const list = broadcastsOf(server).get();
  const ended = watched
    .get()
    .filter((one) => one.server === server && !list.some((each) => isSame(each, one.broadcast)));
  for (const one of ended) (reasonToLeave(one) ? drop : expectBack)(server, one.broadcast);
  for (const { broadcast } of ended)
    if (hasSession(server)) await sessionOf(server).leave(String(broadcast.broadcastId));
  for (const broadcast of list) {
    const source = sourceOf(server, broadcast);
    const since = performance.now() - (expectedBack.get(source) ?? -patience);
    expectedBack.delete(source);
    if (since < patience) await watch(server, broadcast);
  }
}

export function startWatching(): void {
  onTrack(take);
  // After a long sleep of the computer, all streams are stopped, because the user may not be at the computer.
  onEvent('voice:on-long-sleep', () => {
    expectedBack.clear();
    for (const { server, broadcast } of watched.get()) quietly(leave(server, broadcast));
  });
  onEvent('media:on-broadcasts', ({ connectionId, broadcasts: list }) => {
    const server = serverById(connectionId);
    if (!server) return;
    // Streams that are already in the list keep their order, and new ones are added at the end. Otherwise a
    // button might move away when the user wants to click it.
    const shown = broadcastsOf(server);
    const before = shown.get().flatMap((one) => list.find((each) => isSame(each, one)) ?? []);
    shown.set([...before, ...list.filter((each) => !before.includes(each))]);
    quietly(followList(server));
  });
}

// Called when a new WebRTC session has replaced a failed one. All streams are requested again. But if no
// session has worked for a while (`hasWorked` is false), the streams end.
export async function renewWatched(server: Server, hasWorked: boolean): Promise<void> {
  for (const { server: of, broadcast } of watched.get()) {
    if (of !== server || !isWatched(server, broadcast)) continue;
    if (hasWorked)
      await receive(server, broadcast).catch(() => {
        expectBack(server, broadcast); // if the stream returns soon, it opens by itself
        tellEnd(broadcast);
      });
    else {
      drop(server, broadcast);
      tellEnd(broadcast);
    }
  }
}

export function stopWatching(server: Server): void {
  const end = server.status.get().state === 'reconnecting' ? expectBack : drop;
  for (const { server: of, broadcast } of watched.get()) if (of === server) end(server, broadcast);
  broadcasts.get(server)?.set([]);
}
