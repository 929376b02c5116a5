import { openDialogWindow } from './windows';
import type { ClientNode } from '../backend/tree';
import type { Server } from '../stores/servers';

export const showClientConnection = (server: Server, { meta: { clid, uid, nickname } }: ClientNode): void =>
  openDialogWindow('client-connection-info', {
    connectionId: server.id,
    clientId: clid,
    uniqueId: uid ?? '',
    nickname,
  });

export const showServerConnection = (server: Server): void =>
  openDialogWindow('server-connection-info', { connectionId: server.id });
