import { onEvent, quietly, request } from '../../backend/backend';
import { hasEnded } from '../../backend/connection';
import { showNotice } from '../../stores/dialogs';
import { runThrottled } from '../../stores/runThrottled';
import { connections, onServer, type Server, serverById } from '../../stores/servers';
import { Store } from '../../stores/store';
import { fillPlaceholders, t } from '../../texts';
import type { VideoPlaces, WatchMessage } from './channels';

// A position in a video. When this page's clock showed `at`, the video was at `time` seconds.
export interface Position {
  isPlaying: boolean;
  time: number;
  at: number;
}

interface Person {
  id: number; // client number, which changes with each reconnect
  uniqueId: string;
  name: string;
}

// A video that people in the same channel watch together. The leader's player decides the position for all.
export interface Together {
  server: Server;
  channel: string | undefined;
  leader: Person | null; // null = the user leads
  video: string;
  hasJoined: boolean; // nothing is loaded from the video site until the user joins
  guestsMay: boolean; // not only the leader may pause the video, jump in it and choose another one
  position: Position;
  // The time of `performance.now()` at which the video began. If the connection was lost in the meantime,
  // this is the time at which it came back. Infinity = the connection is lost at the moment.
  since: number;
}

export const together = new Store<Together[]>([]);
export const togetherOn = (server: Server) => together.get().find((each) => each.server === server);

const reportEvery = 4000; // ms
const soon = 1000; // ms; people who enter the channel are told about the video after this delay
const sameMoment = 5000; // ms; two videos that start within this time count as started at the same moment
const patience = 30_000; // ms to wait for the leader after a lost connection

export const timeNow = ({ isPlaying, time, at }: Position): number =>
  isPlaying ? time + (performance.now() - at) / 1000 : time;

export const mayControl = ({ leader, guestsMay }: Together): boolean => !leader || guestsMay;

// Other people can send the URL of any site, so only the video's id is taken from it.
export function videoIn(address: string): string {
  const named = /[?&]v=([\w-]{11})(?![\w-])/.exec(address);
  return (named ?? /(?:^|\/)([\w-]{11})\/?(?:[?#]|$)/.exec(address.trim()))?.[1] ?? '';
}

let places: VideoPlaces | null = null; // URL templates of the video site; loaded before the user joins
const learnPlaces = async () => void (places ??= await request('media:watch-together-places'));
export const playerOf = (video: string): string => fillPlaceholders(places?.player ?? '', { video });

const forget = (server: Server) => together.set(together.get().filter((each) => each.server !== server));
function change(server: Server, part: Partial<Together>): void {
  together.set(together.get().map((each) => (each.server === server ? { ...each, ...part } : each)));
}

function tell(server: Server, type: WatchMessage['type']): void {
  const now = togetherOn(server);
  const self = server.tree.self.get()?.meta;
  if (!now || !self || server.status.get().state !== 'connected') return;
  const { leader, video, guestsMay, position } = now;
  const payload: WatchMessage['payload'] = {
    videoUrl: fillPlaceholders(places?.page ?? '', { video }),
    followingId: leader?.id ?? self.clid,
    followingUniqueId: leader?.uniqueId ?? self.uid ?? '',
    status: { status: position.isPlaying ? 'playing' : 'paused', time: timeNow(position) },
    ...(!leader && { guestControl: guestsMay }),
  };
  quietly(request('media:watch-together-send', { ...onServer(server), type, payload }));
}

const from = (time: number): Position => ({ isPlaying: true, time, at: performance.now() });

const channelOf = (server: Server, client: number) => server.tree.client(`u-${client}`)?.parentId;

// Returns the channel in which a person is. undefined = the person is offline, or has reconnected and got a
// new client number. In the second case, the video only continues if the person reports it again, because
// they may have ended it in the meantime.
function placeOf(server: Server, { id, uniqueId }: Person): string | undefined {
  const known = server.tree.client(`u-${id}`);
  return known?.meta.uid === uniqueId ? known.parentId : undefined;
}

// Ends the video if the user or the leader has gone to another channel. A lost connection does not end the
// video at once. A leader who sends no reports does not end it either, because some clients only report
// changes.
function followPeople(server: Server): void {
  const now = togetherOn(server);
  const { state } = server.status.get();
  const self = server.tree.self.get();
  if (!now) return;
  if (hasEnded(state)) return forget(server);
  if (!self || state !== 'connected') return change(server, { since: Infinity });
  // The user has left the channel in which people watch the video. The people there notice this without a
  // message. A message would also go to the people in the user's new channel, so none is sent.
  if (self.parentId !== now.channel) return forget(server);
  const wasLost = now.since === Infinity;
  if (wasLost) {
    neighbours.delete(server);
    stopWaiting(server);
    change(server, { since: performance.now(), leader: now.leader && { ...now.leader, id: 0 } });
  }
  if (!now.leader) return tellNewcomers(server, self.parentId);
  const place = placeOf(server, now.leader);
  if (!place || wasLost) awaitLeader(server);
  else if (place !== now.channel) end(now);
}

const awaited = new Map<Server, ReturnType<typeof setTimeout>>();
function stopWaiting(server: Server): void {
  clearTimeout(awaited.get(server));
  awaited.delete(server);
}
function awaitLeader(server: Server): void {
  if (awaited.has(server)) return;
  const look = () => {
    awaited.delete(server);
    const now = togetherOn(server);
    if (now?.leader && now.since !== Infinity && !placeOf(server, now.leader)) end(now);
  };
  awaited.set(server, setTimeout(look, patience));
}

const neighbours = new WeakMap<Server, Set<string>>();
const toTell = new Set<Server>();
function tellNewcomers(server: Server, channel: string): void {
  const before = neighbours.get(server);
  const here = server.tree.clientsBelow(channel).map(({ id }) => id);
  neighbours.set(server, new Set(here));
  if (here.every((id) => before?.has(id)) || toTell.has(server)) return;
  toTell.add(server);
  setTimeout(() => {
    toTell.delete(server);
    if (togetherOn(server)?.leader === null) tell(server, 'update-status');
  }, soon);
}

const followed = new WeakSet<Server>();
function begin(server: Server, part: Partial<Together> & { video: string }): void {
  const usual: Omit<Together, 'video'> = {
    server,
    channel: server.tree.self.get()?.parentId,
    leader: null,
    hasJoined: false,
    guestsMay: false,
    position: from(0),
    since: performance.now(),
  };
  if (!followed.has(server))
    for (const store of [server.tree.shape, server.status]) store.subscribe(() => followPeople(server));
  followed.add(server);
  together.set([...together.get().filter((each) => each.server !== server), { ...usual, ...part }]);
}

// Starts a video with the user as its leader. It replaces a running video, if the user has the right to do
// that.
export async function choose(server: Server, video: string, time = 0): Promise<void> {
  const now = togetherOn(server);
  if (now && !mayControl(now)) throw new Error(t('together.leads', { name: now.leader?.name ?? '' }));
  await learnPlaces();
  const part = { video, hasJoined: true, position: from(time) };
  if (togetherOn(server)) change(server, part);
  else begin(server, part);
  tell(server, 'control');
}

export async function join(server: Server): Promise<void> {
  await learnPlaces();
  change(server, { hasJoined: true });
}

export function leave(server: Server): void {
  if (togetherOn(server)?.leader) return change(server, { hasJoined: false });
  close(server);
}

function close(server: Server): void {
  if (!togetherOn(server)?.leader) tell(server, 'player-closed');
  forget(server);
}

export function letGuestsControl(server: Server, guestsMay: boolean): void {
  change(server, { guestsMay });
  tell(server, 'control');
}

// Stores the position of the user's player as the common position. If `isNews` is true, the other people get
// it at once. Otherwise they get it with the next regular report.
export function moveTo(server: Server, isPlaying: boolean, time: number, isNews: boolean): void {
  change(server, { position: { isPlaying, time, at: performance.now() } });
  if (isNews) tell(server, 'control');
}

export interface Sender {
  clientId: number;
  clientUniqueId: string;
  clientName: string;
}

export function hear(server: Server, { type, payload }: WatchMessage, sender: Sender): void {
  const channel = channelOf(server, sender.clientId);
  if (!channel || channel !== server.tree.self.get()?.parentId) return;
  const now = togetherOn(server);
  const person = { id: sender.clientId, uniqueId: sender.clientUniqueId, name: sender.clientName };
  const isLeader = now?.leader?.uniqueId === person.uniqueId;
  if (type === 'player-closed') return isLeader ? end(now) : undefined;

  const { videoUrl = '', followingId = person.id, guestControl, status } = payload;
  const video = videoIn(videoUrl);
  const position = status && {
    isPlaying: status.status === 'playing',
    time: status.time ?? (now ? timeNow(now.position) : 0),
    at: performance.now(),
  };
  const leaderId = now?.leader?.id ?? server.tree.self.get()?.meta.clid ?? 0;
  if (!isLeader && video && followingId === person.id) {
    // If two people start a video at the same moment, everybody follows the one with the lower client number.
    if (now && (performance.now() - now.since > sameMoment || leaderId < person.id)) return;
    if (now && !now.leader) tell(server, 'player-closed');
    return begin(server, {
      leader: person,
      video,
      hasJoined: now?.hasJoined ?? false,
      guestsMay: guestControl ?? false,
      ...(position && { position }),
    });
  }
  const isAllowed = now?.guestsMay && type === 'control' && followingId === leaderId;
  if (!isLeader && !isAllowed) return;
  if (isLeader) stopWaiting(server);
  change(server, {
    ...(video && { video }),
    ...(position && { position }),
    ...(isLeader && { leader: person, guestsMay: guestControl ?? now.guestsMay }),
  });
}

// Call this when the person who leads a shared video has ended it or has left the channel. The page then
// forgets the video. If the user was watching, a notice tells them who has ended it.
function end({ server, leader, hasJoined }: Together): void {
  forget(server);
  if (hasJoined && leader) showNotice(t('together.ended', { name: leader.name }));
}

// After a reload the page resumes the video that it showed before.
const memory = 'talvori.together';
type Kept = Omit<Together, 'server' | 'since'> & { connection: string };

function remember(): void {
  const kept = together.get().filter(({ hasJoined }) => hasJoined);
  const texts = kept.map(({ server, since: _, position, ...rest }): Kept => {
    const time = timeNow(position);
    return { ...rest, connection: server.id, position: { ...position, time, at: Date.now() } };
  });
  sessionStorage.setItem(memory, JSON.stringify(texts));
}

async function goOn(): Promise<void> {
  let kept = JSON.parse(sessionStorage.getItem(memory) ?? '[]') as Kept[];
  if (kept.length > 0) await learnPlaces();
  const look = () => {
    for (const { server } of together.get()) if (serverById(server.id) !== server) forget(server);
    for (const each of kept) {
      const { connection, position, ...rest } = each;
      const server = serverById(connection);
      if (!server) continue;
      kept = kept.filter((other) => other !== each);
      const at = performance.now() - (Date.now() - position.at);
      begin(server, { ...rest, position: { ...position, at }, since: Infinity });
      followPeople(server);
    }
  };
  connections.subscribe(look);
  look();
  together.subscribe(remember);
}

export function startTogether(): void {
  quietly(goOn());
  onEvent('media:on-watch-together', ({ connectionId, message, ...sender }) =>
    runThrottled(() => {
      const server = serverById(connectionId);
      if (server) hear(server, message, sender);
    }),
  );
  onEvent('voice:on-long-sleep', () => {
    for (const { server } of together.get()) leave(server);
  });
  setInterval(() => {
    for (const { server, leader } of together.get()) if (!leader) tell(server, 'update-status');
  }, reportEvery);
}
