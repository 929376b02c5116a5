import { request, send } from '../backend/backend';
import type { ClientNode, ContextMenuItem } from '../backend/records';
import { isClient } from '../stores/channelTree';
import { privateId } from '../stores/chat';
import { openDialog, run } from '../stores/dialogs';
import { changeSettings, type LocalAudio, settings } from '../stores/settings';
import { type Server, serverById } from '../stores/servers';
import { t } from '../texts';
import { disconnect } from './connect';

// What the user can do with people and channels, whichever way he asks for it.

// The tree may stand in a window of its own; conversations and details are always the main window's.
type Wish = { connectionId: string } & ({ writeTo: string } | { show: string });
const mainWindow = new BroadcastChannel('main-window');
const askMainWindow = (wish: Wish) => mainWindow.postMessage(wish);

export function serveTreeWindow(): void {
  mainWindow.onmessage = ({ data: wish }: MessageEvent<Wish>) => {
    const server = serverById(wish.connectionId);
    if ('show' in wish)
      return server?.treeView.change({ current: wish.show, selected: new Set([wish.show]) });
    const client = server?.tree.client(wish.writeTo);
    if (server && client) openPrivateChat(server, client);
    send('app:focus-main-window');
  };
}

export function showDetails(server: Server, id: string): void {
  if (window.kq.label !== 'main') askMainWindow({ connectionId: server.id, show: id });
}

export function openPrivateChat(server: Server, { id, meta }: ClientNode): void {
  if (meta.isSelf) return;
  if (window.kq.label !== 'main') askMainWindow({ connectionId: server.id, writeTo: id });
  else server.chat.writeTo(privateId(meta.uid, meta.clid), meta.nickname);
}

export function askPoke(server: Server, client: ClientNode): void {
  openDialog({
    title: t('poke.title', { name: client.meta.nickname }),
    input: { label: t('poke.message'), maxLength: 100 },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('poke.send'),
        kind: 'primary',
        run: (message) =>
          request('connection:poke', { connectionId: server.id, clientId: client.meta.clid, message }),
      },
    ],
  });
}

function askKick(server: Server, clients: ClientNode[], from: 'channel' | 'server'): void {
  const title =
    clients.length === 1
      ? t(`kick.${from}Title`, { name: clients[0]!.meta.nickname })
      : t(`kick.${from}ManyTitle`, { count: clients.length });
  openDialog({
    title,
    input: { label: t('kick.reason'), maxLength: 80 },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('kick.confirm'),
        kind: 'danger',
        run: async (reason) => {
          for (const { meta } of clients) {
            await request('connection:kick-client', {
              connectionId: server.id,
              clientId: meta.clid,
              reasonId: from === 'channel' ? 4 : 5,
              reason,
            });
          }
        },
      },
    ],
  });
}

export function moveClients(server: Server, clients: ClientNode[], channelId: string): void {
  const elsewhere = clients.filter((client) => client.parentId !== channelId);
  if (elsewhere.length === 0) return;
  const move = (password?: string) =>
    elsewhere.every(({ meta }) => meta.isSelf)
      ? request('connection:join-channel', { connectionId: server.id, channelId, password })
      : request('connection:move-clients', {
          connectionId: server.id,
          clientIds: elsewhere.map(({ meta }) => meta.clid),
          channelId,
          password,
        });
  const channel = server.tree.channel(channelId);
  if (!channel?.flags.includes('password')) return run(move());
  openDialog({
    title: t('channelPassword.title', { name: channel.name }),
    input: { label: t('channelPassword.label'), type: 'password' },
    buttons: [
      { label: t('common.cancel') },
      { label: t('channelPassword.enter'), kind: 'primary', run: move },
    ],
  });
}

export function joinChannel(server: Server, channelId: string): void {
  const self = server.tree.self.get();
  if (self) moveClients(server, [self], channelId);
}

export function askNickname(server: Server): void {
  openDialog({
    title: t('nickname.title'),
    input: {
      label: t('nickname.label'),
      initial: server.tree.self.get()?.meta.nickname,
      required: true,
      maxLength: 30,
    },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('common.save'),
        kind: 'primary',
        run: (nickname) => request('connection:set-own-nickname', { connectionId: server.id, nickname }),
      },
    ],
  });
}

function askDeleteChannel(server: Server, channelId: string): void {
  const name = server.tree.get(channelId)?.name ?? '';
  openDialog({
    title: t('deleteChannel.title', { name }),
    text: t('deleteChannel.text'),
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('deleteChannel.confirm'),
        kind: 'danger',
        run: () => request('connection:delete-channel', { connectionId: server.id, channelId }),
      },
    ],
  });
}

const createChannel = (server: Server, parentChannelId = '0') =>
  run(request('app:open-channel-edit-window', { mode: 'create', parentChannelId, connectionId: server.id }));

function setLocalAudio(uid: string, part: Partial<LocalAudio>): void {
  const { people } = settings.get();
  changeSettings({ people: { ...people, [uid]: { volume: 100, muted: false, ...people[uid], ...part } } });
}

// Until it is taken back, nobody else hears the user.
const speakOnlyTo = (clientIds: number[], channelIds: number[] = []) =>
  run(request('voice:set-whisper-list', { clientIds, channelIds }));

type Entry = Omit<ContextMenuItem, 'submenu'> & { run?: () => void; submenu?: Entry[] };
const line: Entry = { type: 'separator' };

function clientEntries(server: Server, selected: ClientNode[]): Entry[] {
  const others = selected.filter(({ meta }) => !meta.isSelf);
  const [client] = others;
  if (!client) return [{ label: t('context.changeNickname'), run: () => askNickname(server) }];
  const { uid, nickname } = client.meta;
  const ownChannel = server.tree.self.get()?.parentId;
  const forAll: Entry[] = [
    {
      label: t('context.moveToMe'),
      enabled: others.some(({ parentId }) => parentId !== ownChannel),
      run: () => ownChannel && moveClients(server, others, ownChannel),
    },
    {
      label: t(others.length > 1 ? 'context.speakToPeople' : 'context.speakToPerson'),
      run: () => speakOnlyTo(others.map(({ meta }) => meta.clid)),
    },
    line,
    { label: t('context.kickChannel'), run: () => askKick(server, others, 'channel') },
    { label: t('context.kickServer'), run: () => askKick(server, others, 'server') },
  ];
  if (others.length > 1) return forAll;
  const audio = settings.get().people[uid ?? ''] ?? { volume: 100, muted: false };
  return [
    { label: t('context.privateChat'), run: () => openPrivateChat(server, client) },
    { label: t('context.poke'), run: () => askPoke(server, client) },
    line,
    {
      label: t('context.volume'),
      enabled: Boolean(uid),
      submenu: [25, 50, 75, 100, 125, 150, 200].map((volume) => ({
        type: 'checkbox',
        label: `${volume} %`,
        checked: audio.volume === volume,
        run: () => uid && setLocalAudio(uid, { volume }),
      })),
    },
    {
      type: 'checkbox',
      label: t('context.muteForMe'),
      checked: audio.muted,
      enabled: Boolean(uid),
      run: () => uid && setLocalAudio(uid, { muted: !audio.muted }),
    },
    line,
    ...forAll,
    line,
    { label: t('context.copyName'), run: () => void navigator.clipboard.writeText(nickname) },
  ];
}

function channelEntries(server: Server, channelId: string): Entry[] {
  const isSpacer = server.tree.channel(channelId)?.flags.includes('spacer');
  const own = server.tree.self.get()?.parentId === channelId;
  return [
    { label: t('context.join'), enabled: !own && !isSpacer, run: () => joinChannel(server, channelId) },
    {
      label: t('context.speakToChannel'),
      enabled: !isSpacer,
      run: () => speakOnlyTo([], [Number(channelId.replace('ch-', ''))]),
    },
    line,
    { label: t('context.createSubchannel'), run: () => createChannel(server, channelId) },
    { label: t('context.deleteChannel'), run: () => askDeleteChannel(server, channelId) },
  ];
}

function serverEntries(server: Server): Entry[] {
  return [
    { label: t('context.createChannel'), run: () => createChannel(server) },
    { label: t('context.changeNickname'), run: () => askNickname(server) },
    line,
    { label: t('context.disconnect'), run: () => disconnect(server.id) },
  ];
}

// The menu of a node; with several people selected it speaks of all of them.
export async function showNodeMenu(
  server: Server,
  id: string,
  selected: ReadonlySet<string>,
  at: { x: number; y: number },
): Promise<void> {
  const node = server.tree.get(id);
  if (!node) return;
  const people = [...selected].map((each) => server.tree.client(each)).filter((each) => each !== undefined);
  await showMenu(
    isClient(node)
      ? clientEntries(server, selected.has(id) ? people : [node])
      : node.type === 'channel'
        ? channelEntries(server, id)
        : serverEntries(server),
    at,
  );
}

// Shows the system's own menu and carries out what is chosen.
async function showMenu(entries: Entry[], at: { x: number; y: number }): Promise<void> {
  const actions = new Map<string, () => void>();
  const items = (list: Entry[], path: string): ContextMenuItem[] =>
    list.map(({ run: action, submenu, ...item }, i) => {
      const id = `${path}${i}`;
      if (action) actions.set(id, action);
      return { ...item, ...(action && { id }), ...(submenu && { submenu: items(submenu, `${id}.`) }) };
    });
  const chosen = await request('context-menu:show', { items: items(entries, ''), ...at });
  if (chosen) actions.get(chosen)?.();
}
