import { onEvent, quietly, request, send } from '../backend/backend';
import type {
  ConnectionsSnapshot,
  ConnectionState,
  ConnectionSummary,
  ServerInfo,
} from '../backend/connection';
import { say, t, withEndOfBan, type Words } from '../texts';
import type { Events } from '../backend/channels';
import { ChannelTree, rootId, type TreeRow } from './channelTree';
import { Chat, isPrivate, privateId } from './chat';
import { run } from './dialogs';
import { paced } from './paced';
import { Store } from './store';
import { voice } from './voice';

export interface ServerStatus {
  state: ConnectionState;
  error: Words; // '' = none
  info: ServerInfo | null;
}

// How the user has left the tree.
export interface TreeView {
  selected: ReadonlySet<string>;
  collapsed: ReadonlySet<string>;
  current: string | null; // where the keyboard is; '' = where the row of one who has gone was
}

// How far the user has scrolled in the tree, and among which rows.
interface TreePlace {
  rows: TreeRow[];
  top: number;
  channel: string | undefined; // the user's own
}

// Everything the pages know of one connection.
export class Server {
  readonly treeView = new Store<TreeView>({ selected: new Set(), collapsed: new Set(), current: null });
  treePlace: TreePlace | null = null; // until the tree is shown again
  homes: ReadonlyMap<string, string> = new Map(); // the channels in which those were who are selected
  // The row to which the user was led last.
  readonly shown = new Store<{ id: string; takesFocus: boolean } | null>(null);
  readonly inSight = new Store<ReadonlySet<string> | null>(null); // rows of the tree; null = this window has none
  readonly isWatching = new Store(false); // what others show there: it needs room
  // The channel that he has chosen himself: being there needs no notice.
  joining = '';
  sent = ''; // whom he has sent into a channel that he chose from the list, and into which
  moved = ''; // who has moved him away from his channel, and why
  readonly status: Store<ServerStatus>;
  readonly tree = new ChannelTree();
  readonly chat = new Chat();
  constructor(
    readonly id: string,
    readonly address: string,
    state: ConnectionState,
  ) {
    this.status = new Store<ServerStatus>({ state, error: '', info: null });
    this.status.subscribe(() => this.forgetPeople());
    this.tree.shape.subscribe(() => this.forgetGone());
    this.chat.draftsRead.subscribe(() => this.giveUpDrafts());
    this.tree.self.subscribe(() => this.followMove());
  }

  // The backend repeats its words whenever the tab comes to the front. The time until a ban ends counts from when
  // they were new: they differ from the last ones, or another attempt has failed.
  private told: { state: ConnectionState; words: Words } = { state: 'connecting', words: '' };
  follow(state: ConnectionState, words: Words): void {
    const isNew =
      JSON.stringify(words) !== JSON.stringify(this.told.words) ||
      (state === 'error' && this.told.state !== 'error');
    this.told = { state, words };
    this.status.change({ state, error: isNew ? withEndOfBan(words) : this.status.get().error });
  }

  // With the next login their numbers are those of others.
  private forgetPeople(): void {
    if (this.status.get().state === 'connected') return;
    this.treePlace = null;
    const { current, selected } = this.treeView.get();
    if (current?.startsWith('u-')) this.treeView.change({ current: null, selected: new Set() });
    else this.keepSelected([...selected].filter((id) => !id.startsWith('u-')));
  }

  // Whoever comes next may get the same number.
  private forgetGone(): void {
    if (!this.tree.self.get()) return;
    this.giveUpDrafts();
    const { current, selected } = this.treeView.get();
    this.keepSelected([...selected].filter((id) => this.tree.get(id)));
    if (current && !this.tree.get(current)) this.treeView.change({ current: '' });
  }

  // Of a server with too many channels the tree has only some.
  isGone(channel: string): boolean {
    const { state, info } = this.status.get();
    const knowsAll = state === 'connected' && this.tree.self.get() && info?.hasAllChannels !== false;
    return Boolean(knowsAll && channel.startsWith('ch-') && !this.tree.get(channel));
  }

  // Not where the user is still writing: they are about to be moved.
  giveUpDrafts(): void {
    for (const id of [...this.chat.drafts.keys()]) {
      if (id === this.chat.channel || !this.isGone(id)) continue;
      this.chat.giveUpDraft(id, t('refusal.channelUnknown'));
      send('chat:keep-draft', { connectionId: this.id, channelId: id, text: '' });
    }
  }

  private keepSelected(rows: string[]): void {
    if (rows.length < this.treeView.get().selected.size) this.treeView.change({ selected: new Set(rows) });
  }

  // Who was moved while he looked at another server looks for himself first when he is back.
  private followMove(): void {
    const self = this.tree.self.get();
    if (self && this.treePlace && self.parentId !== this.treePlace.channel) this.reveal(self.id);
  }

  // Leads the user to a row of the tree: what hides it is opened.
  reveal(id: string, takesFocus = true): void {
    this.treePlace = null;
    const collapsed = new Set(this.treeView.get().collapsed);
    for (let above = this.tree.get(id)?.parentId; above; above = this.tree.get(above)?.parentId) {
      collapsed.delete(above);
    }
    if (takesFocus) {
      this.homes = new Map();
      this.treeView.set({ selected: new Set([id]), collapsed, current: id });
    } else {
      this.treeView.change({ collapsed });
    }
    this.shown.set({ id, takesFocus });
  }
}

export interface Connections {
  list: ConnectionSummary[];
  active: Server | null;
}

export const connections = new Store<Connections>({ list: [], active: null });
const servers = new Map<string, Server>();

// For requests about what a page shows. Its tab may have been closed or given to another server since.
export function onServer(server: Server): { connectionId: string } {
  if (servers.get(server.id) !== server) throw new Error(t('admin.serverGone'));
  return { connectionId: server.id };
}

export const serverById = (id: string): Server | undefined => servers.get(id);

// For what another page wishes, or the one before this: its tab may have been given to another server since.
export function serverAt(id: string, address: string): Server | undefined {
  const server = servers.get(id);
  return server?.address === address ? server : undefined;
}

// On a busy machine a window that was just hidden may still seem to have the keys.
export const isWatched = (): boolean => document.hasFocus() && !document.hidden;

// The reader looks at this server's conversation right now.
export const isRead = (server: Server, conversation: string): boolean =>
  isWatched() && connections.get().active === server && server.chat.state.get().active === conversation;

function applySnapshot({ activeConnectionId, connections: list, microphone }: ConnectionsSnapshot): void {
  // A tab may have been given to another server, which knows nothing of the talks on the one before.
  for (const { id, address } of servers.values()) {
    if (!list.some((each) => each.id === id && each.address === address)) servers.delete(id);
  }
  for (const { id, address, state } of list) {
    const known = servers.get(id);
    if (known) {
      known.status.change({ state });
      continue;
    }
    const server = new Server(id, address, state);
    servers.set(id, server);
    quietly(readServer(server));
    // Only the main window has conversations.
    if (window.kq.label === 'main') followHistory(server);
  }
  const active = activeConnectionId ? (servers.get(activeConnectionId) ?? null) : null;
  const now = voice.get();
  if (now) voice.set({ ...now, microphoneConnectionId: undefined, ...microphone });
  connections.set({ list, active });
  if (isWatched()) active?.chat.markSeen();
}

// What was there before the page: events only tell what changes.
async function readServer(server: Server): Promise<void> {
  const of = { connectionId: server.id };
  const [tree, info] = await Promise.all([
    request('connection:get-tree', of),
    request('connection:get-server-info', of),
  ]);
  if (!server.tree.isLoaded) server.tree.replace(tree ?? []);
  if (!server.status.get().info) server.status.change({ info });
}

// What was said before: each login asks for it anew, for everybody's conversation, the own channel's whenever the user
// comes into it, and private ones when they are opened.
function followHistory(server: Server): void {
  const { status, tree, chat, id: connectionId } = server;
  const asked = new Set<string>();
  let channel: string | null | undefined;
  const read = async (channelId: string) =>
    chat.addHistory(
      channelId,
      (await request('chat:get-messages', { connectionId, channelId })) ?? [],
      isRead(server, channelId),
    );
  const look = () => {
    if (status.get().state !== 'connected') return asked.clear();
    const before = channel;
    channel = tree.self.get()?.parentId;
    if (channel && channel !== before) asked.delete(channel);
    if (channel) {
      chat.enterChannel(channel, server.joining === channel);
      chat.keepName(channel, tree.get(channel)?.name ?? '');
      server.giveUpDrafts();
    }
    const { active, privates } = chat.state.get();
    // Of those that were closed the page may have forgotten everything.
    for (const id of asked) if (isPrivate(id) && !privates.includes(id)) asked.delete(id);
    for (const id of [rootId, channel, isPrivate(active) ? active : undefined]) {
      if (!id || asked.has(id)) continue;
      asked.add(id);
      quietly(read(id));
    }
  };
  quietly(
    request('chat:get-open-conversations', { connectionId }).then((known) => chat.restore(known ?? [])),
  );
  quietly(request('chat:get-drafts', { connectionId }).then((known) => chat.restoreDrafts(known ?? {})));
  for (const store of [status, tree.self, chat.state]) store.subscribe(look);
  look();
}

// A server's time online ticks every second, all day long, and no view shows its seconds.
const toTheMinute = (info: ServerInfo | null): string =>
  JSON.stringify(info && { ...info, onlineSince: info.onlineSince?.replace(/\d+\D*$/, '') });

const onPaced = <E extends keyof Events>(event: E, take: (value: Events[E]) => void) =>
  onEvent(event, (value) => paced(() => take(value)));

function listen(): void {
  onEvent('connection:on-connections-changed', applySnapshot);
  onEvent('connection:on-state-changed', ({ connectionId, state, words }) => {
    servers.get(connectionId)?.follow(state, words ?? '');
    const { list, active } = connections.get();
    connections.set({
      active,
      list: list.map((each) => (each.id === connectionId ? { ...each, state } : each)),
    });
  });
  onEvent('connection:on-moved', ({ connectionId, message }) => {
    const server = servers.get(connectionId);
    if (server) server.moved = message;
  });
  onPaced('connection:on-tree-changed', ({ connectionId, tree }) =>
    servers.get(connectionId)?.tree.replace(tree),
  );
  onPaced('connection:on-tree-patched', ({ connectionId, ...patch }) =>
    servers.get(connectionId)?.tree.patch(patch),
  );
  onPaced('connection:on-talking-changed', ({ connectionId, ...talk }) =>
    servers.get(connectionId)?.tree.talk(talk),
  );
  onPaced('connection:on-server-info-changed', ({ connectionId, serverInfo: info }) => {
    const status = servers.get(connectionId)?.status;
    if (status && toTheMinute(info) !== toTheMinute(status.get().info)) status.change({ info });
  });
  onPaced('connection:on-event-log', (entry) => {
    servers.get(entry.connectionId)?.chat.addLog({ ...entry, text: say(entry.words ?? entry.text) });
  });
  onPaced('chat:on-message', (message) => {
    const server = servers.get(message.connectionId);
    server?.chat.addMessage(message, isRead(server, message.channelId));
  });
  onPaced('connection:on-private-chat-status', ({ connectionId, clientId, uniqueId, status }) =>
    servers.get(connectionId)?.chat.setTyping(privateId(uniqueId, clientId), status === 'composing'),
  );
  window.addEventListener('focus', () => connections.get().active?.chat.markSeen());
}

// Each login. A tab that only comes to the front tells its state, too.
export function onLogin(act: (connectionId: string) => void): () => void {
  const there = connections.get().list.filter(({ state }) => state === 'connected');
  const connected = new Set(there.map(({ id }) => id));
  return onEvent('connection:on-state-changed', ({ connectionId, state }) => {
    if (state !== 'connected') return void connected.delete(connectionId);
    if (connected.has(connectionId)) return;
    connected.add(connectionId);
    act(connectionId);
  });
}

// Two may have one name: then the address tells them apart.
export const tabName = (of: ConnectionSummary, list = connections.get().list): string =>
  list.every(({ id, label }) => id === of.id || label !== of.label)
    ? of.label
    : `${of.label} · ${of.address}`;

let started = false;

// Called by each window that shows servers.
export function startServers(): void {
  if (started) return;
  started = true;
  listen();
  quietly(request('connection:list').then(applySnapshot));
}

export async function activateServer(connectionId: string): Promise<void> {
  applySnapshot(await request('connection:set-active', { connectionId }));
}

// Along the row of tabs; after the last comes the first.
export function goToServer(step: 1 | -1): void {
  const { list, active } = connections.get();
  const next = list.at((list.findIndex(({ id }) => id === active?.id) + step) % list.length);
  if (next) run(activateServer(next.id));
}
