import { onEvent, quietly, request } from '../../backend/backend';
import { run, showNotice } from '../../stores/dialogs';
import { onServer, type Server, serverById } from '../../stores/servers';
import { Store } from '../../stores/store';
import { fillPlaceholders, t } from '../../texts';
import type { VideoPlaces, WatchMessage } from './channels';

// Where a video stands: at `time` seconds when the clock of this page showed `at`.
export interface Position {
  isPlaying: boolean;
  time: number;
  at: number;
}

// The video that people in the user's channel watch together. One of them leads.
export interface Together {
  server: Server;
  channel: string | undefined;
  leader: { id: number; uniqueId: string; name: string } | null; // null = the user himself
  video: string;
  hasJoined: boolean; // nothing is loaded from outside before
  guestsMay: boolean; // pause it, go elsewhere in it and choose another one
  position: Position;
}

export const together = new Store<Together[]>([]);
export const togetherOn = (server: Server) => together.get().find((each) => each.server === server);

const reportEvery = 4000; // ms; whoever comes later hears of it that soon

export const timeNow = ({ isPlaying, time, at }: Position): number =>
  isPlaying ? time + (performance.now() - at) / 1000 : time;

export const mayControl = ({ leader, guestsMay }: Together): boolean => !leader || guestsMay;

// Others may write any address: only the id in it counts.
export function videoIn(address: string): string {
  const named = /[?&]v=([\w-]{11})(?![\w-])/.exec(address);
  return (named ?? /(?:^|\/)([\w-]{11})\/?(?:[?#]|$)/.exec(address.trim()))?.[1] ?? '';
}

let places: VideoPlaces | null = null; // known before the user joins
const learnPlaces = async () => void (places ??= await request('media:watch-together-places'));
export const playerOf = (video: string): string => fillPlaceholders(places?.player ?? '', { video });

const forget = (server: Server) => together.set(together.get().filter((each) => each.server !== server));
function change(server: Server, part: Partial<Together>): void {
  together.set(together.get().map((each) => (each.server === server ? { ...each, ...part } : each)));
}

function tell(server: Server, type: WatchMessage['type']): void {
  const now = togetherOn(server);
  const self = server.tree.self.get()?.meta;
  if (!now || !self) return;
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

const followed = new WeakSet<Server>();
const channelOf = (server: Server, client: number) => server.tree.client(`u-${client}`)?.parentId;

// What a lost line has ended, of the user's or of who leads, goes on by itself when it is back soon.
const interrupted = new WeakMap<Server, { before: Together; at: number }>();
const patience = 60_000; // ms
const interrupt = (before: Together) => interrupted.set(before.server, { before, at: performance.now() });
function lately(server: Server): Together | null {
  const found = interrupted.get(server);
  return found && performance.now() - found.at < patience ? found.before : null;
}

// It lasts as long as the user and who leads are in its channel. Silence says nothing: some only tell what is new.
function followPeople(server: Server): void {
  const now = togetherOn(server);
  const self = server.tree.self.get();
  if (!self || server.status.get().state !== 'connected') return;
  if (!now) {
    const before = lately(server);
    if (before?.leader !== null || self.parentId !== before.channel) return;
    begin(server, before);
    return tell(server, 'control');
  }
  const { leader, channel } = now;
  if (self.parentId !== channel) close(server);
  else if (leader && channelOf(server, leader.id) !== channel) {
    end(now);
    interrupt(now);
  }
}

function begin(server: Server, part: Partial<Together> & { video: string }): void {
  const usual: Omit<Together, 'video'> = {
    server,
    channel: server.tree.self.get()?.parentId,
    leader: null,
    hasJoined: false,
    guestsMay: false,
    position: from(0),
  };
  if (!followed.has(server))
    for (const store of [server.tree.shape, server.status]) store.subscribe(() => followPeople(server));
  followed.add(server);
  interrupted.delete(server);
  together.set([...together.get().filter((each) => each.server !== server), { ...usual, ...part }]);
}

// The user leads from now on, or chooses another video where he may.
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

// Where the player is. The others hear at once of what is new to them.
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
  const isLeader = now?.leader?.id === sender.clientId;
  if (type === 'player-closed') return isLeader ? end(now) : undefined;

  const { videoUrl = '', followingId = sender.clientId, guestControl, status } = payload;
  const video = videoIn(videoUrl);
  const position = status && {
    isPlaying: status.status === 'playing',
    time: status.time ?? (now ? timeNow(now.position) : 0),
    at: performance.now(),
  };
  if (!now) {
    if (!video || followingId !== sender.clientId) return;
    const leader = { id: sender.clientId, uniqueId: sender.clientUniqueId, name: sender.clientName };
    const before = lately(server);
    const hasJoined = before?.leader?.uniqueId === leader.uniqueId && before.hasJoined;
    begin(server, {
      leader,
      video,
      hasJoined,
      guestsMay: guestControl ?? false,
      ...(position && { position }),
    });
    return;
  }
  const leaderId = now.leader?.id ?? server.tree.self.get()?.meta.clid;
  const isAllowed = now.guestsMay && type === 'control' && followingId === leaderId;
  if (!isLeader && !isAllowed) return;
  change(server, {
    ...(video && { video }),
    ...(position && { position }),
    ...(isLeader && { guestsMay: guestControl ?? now.guestsMay }),
  });
}

// Not by the user.
function end({ server, leader, hasJoined }: Together): void {
  forget(server);
  if (hasJoined && leader) showNotice(t('together.ended', { name: leader.name }));
}

// With the connection.
export function stopTogether(server: Server): void {
  const now = togetherOn(server);
  if (now && server.status.get().state === 'reconnecting') interrupt(now);
  forget(server);
}

// What a page has led ends for all when it is loaded again. The next one finds here what that was.
const memory = 'talvori.leads';
type Led = { connection: string; video: string; time: number };

function remember(): void {
  const led = together.get().filter(({ leader }) => !leader);
  const now = led.map(({ server, video, position }) => ({
    connection: server.id,
    video,
    time: timeNow(position),
  }));
  sessionStorage.setItem(memory, JSON.stringify(now satisfies Led[]));
}

function endWhatThePageHasLed(): void {
  const before = JSON.parse(sessionStorage.getItem(memory) ?? '[]') as Led[];
  for (const { connection, video, time } of before) {
    const message = { type: 'player-closed', payload: {} } as const;
    quietly(request('media:watch-together-send', { connectionId: connection, ...message }));
    const again = async () => {
      const server = serverById(connection);
      if (!server) throw new Error(t('admin.serverGone'));
      await choose(server, video, time);
    };
    showNotice(t('together.reloaded'), true, { label: t('media.again'), run: () => run(again()) });
  }
  together.subscribe(remember);
  remember();
}

export function startTogether(): void {
  endWhatThePageHasLed();
  onEvent('media:on-watch-together', ({ connectionId, message, ...sender }) => {
    const server = serverById(connectionId);
    if (server) hear(server, message, sender);
  });
  setInterval(() => {
    for (const { server, leader } of together.get()) {
      if (leader) continue;
      tell(server, 'update-status');
      remember();
    }
  }, reportEvery);
}
