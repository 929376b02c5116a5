import { prefetch } from '../../backend/backend';
import { may } from '../../stores/rights';
import { startServers } from '../../stores/servers';
import type { Feature } from '../feature';

// The windows in which channels are made and changed.
export const channels: Feature = {
  windows: {
    'channel-edit'(params) {
      const connectionId = params.get('connectionId') ?? undefined;
      const channelId = params.get('channelId');
      startServers();
      if (channelId)
        prefetch('connection:get-channel-edit-details', { connectionId, channelId, refresh: true });
      else if (connectionId) may(connectionId);
      return import('./ChannelEditWindow');
    },
    'channel-description'(params) {
      const connectionId = params.get('connectionId') ?? undefined;
      const channelId = params.get('channelId') ?? '';
      prefetch('connection:get-channel-edit-details', { connectionId, channelId, refresh: true });
      return import('./DescriptionWindow');
    },
  },
};
