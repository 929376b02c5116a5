import { request } from '../backend/backend';
import type { FlatChannel } from '../backend/tree';
import { type Landing, landingAfter, liesIn, type Step } from '../stores/channelMoves';
import { expandedRows } from '../stores/channelTree';
import { openDialog, run, showNotice } from '../stores/dialogs';
import { onServer, type Server } from '../stores/servers';
import { namesText, t } from '../texts';
import type { MenuEntries } from '../stores/menuLines';
import { oneByOne } from './oneByOne';

const askToMove = (server: Server, channelIds: string[], { target, mode }: Landing) =>
  request('connection:move-channels', {
    connectionId: server.id,
    channelIds,
    targetChannelId: target,
    mode,
  });

// Moves channels, which keep their order. `channelIds` must be in the order of the tree, from top to bottom.
export const moveChannels = (...how: Parameters<typeof askToMove>) => run(askToMove(...how));

// Moves channels by a keyboard shortcut. Afterwards a notice tells the user which channels have moved,
// because users easily press these keys by mistake, and the channels move for everybody.
export const moveChannelsByKey = (server: Server, channelIds: string[], landing: Landing) =>
  run(
    askToMove(server, channelIds, landing).then(() => {
      const names = namesText(channelIds.map((id) => server.tree.get(id)?.name ?? ''));
      showNotice(`${names}: ${t('speech.channel.moved')}`);
    }),
  );

const steps: Step[] = ['up', 'down', 'in', 'out'];

export const moveEntries = (server: Server, channelIds: string[]): MenuEntries =>
  steps.map((step) => {
    const landing = landingAfter(server.tree, channelIds, step);
    return {
      label: t(`moveChannel.${step}`),
      disabled: !landing,
      run: () => landing && moveChannels(server, channelIds, landing),
    };
  });

export const editChannel = (server: Server, { id, name }: FlatChannel) =>
  run(
    request('app:open-channel-edit-window', {
      mode: 'edit',
      connectionId: server.id,
      channelId: id,
      name,
    }),
  );

export const editDescription = (server: Server, { id, name }: FlatChannel) =>
  run(request('app:open-channel-description-window', { connectionId: server.id, channelId: id, name }));

export function askDeleteChannels(server: Server, selected: string[]): void {
  const { tree } = server;
  const nameOf = (id: string) => tree.get(id)?.name ?? '';
  // Channels inside a selected channel are deleted with it.
  const channelIds = selected.filter((id) => !liesIn(tree, tree.get(id)?.parentId, new Set(selected)));
  const all = channelIds.flatMap((id) => expandedRows(tree, new Set(), id));
  const channels = all.filter(({ id }) => tree.channel(id)).length;
  const people = all.length - channels;
  // The server does not tell who is in a channel that the user is not subscribed to. If there is such a
  // channel, the dialog cannot show the exact number of people.
  const isKnown = !all.some(({ id }) => tree.channel(id)?.flags.includes('unseen'));
  const seen = String(people || '');
  const facts: [string, string][] = [
    [t('info.channels'), selected.length > 1 ? namesText(selected.map(nameOf)) : ''],
    [t('deleteChannel.channels'), String(channels - selected.length || '')],
    [
      t('info.people'),
      isKnown ? seen : seen ? t('deleteChannel.atLeast', { count: people }) : t('info.notSubscribed'),
    ],
  ];
  openDialog({
    title:
      selected.length > 1
        ? t('deleteChannel.manyTitle', { count: selected.length })
        : t('deleteChannel.title', { name: nameOf(selected[0]!) }),
    text: t('deleteChannel.text'),
    facts: facts.filter(([, text]) => text),
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('deleteChannel.confirm'),
        kind: 'danger',
        run: oneByOne(channelIds, nameOf, (channelId) =>
          request('connection:delete-channel', { ...onServer(server), channelId }),
        ),
      },
    ],
  });
}

export const createChannel = (server: Server, parentChannelId = '0') =>
  run(request('app:open-channel-edit-window', { mode: 'create', parentChannelId, connectionId: server.id }));
