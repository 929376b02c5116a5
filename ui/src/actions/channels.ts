import { request } from '../backend/backend';
import type { FlatChannel } from '../backend/tree';
import { type Landing, landingAfter, type Step } from '../stores/channelMoves';
import { run } from '../stores/dialogs';
import type { Server } from '../stores/servers';
import { t } from '../texts';
import type { MenuEntries } from '../stores/menuLines';

// `channelIds` from the top down: so they stand at their new place.
export const moveChannels = (server: Server, channelIds: string[], { target, mode }: Landing) =>
  run(
    request('connection:move-channels', {
      connectionId: server.id,
      channelIds,
      targetChannelId: target,
      mode,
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
