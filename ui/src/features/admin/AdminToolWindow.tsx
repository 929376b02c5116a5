import './admin.css';
import type { ComponentType } from 'react';
import { ServerWindow } from '../../components/ServerWindow';
import { t, type TextKey } from '../../texts';
import type { WindowProps } from '../feature';
import { ComplaintForm } from './ComplaintForm';
import { Complaints } from './Complaints';
import { Inbox } from './Inbox';
import { OfflineMessageForm } from './OfflineMessageForm';
import type { Mode } from './open';
import { PermissionOverview } from './PermissionOverview';
import { ServerLog } from './ServerLog';
import { TemporaryPasswords } from './TemporaryPasswords';
import type { ToolProps } from './tool';

const tools: Record<Mode, [TextKey, ComponentType<ToolProps>]> = {
  inbox: ['adminTools.inbox', Inbox],
  serverLog: ['adminTools.serverLog', ServerLog],
  complaints: ['adminTools.complaints', Complaints],
  tempPasswords: ['adminTools.tempPasswords', TemporaryPasswords],
  complaintForm: ['adminTools.complaintForm', ComplaintForm],
  permissionOverview: ['adminTools.permissionOverview', PermissionOverview],
  offlineMessageForm: ['adminTools.kq.offlineMessageForm', OfflineMessageForm],
};

export default function AdminToolWindow({ params }: WindowProps) {
  const wanted = params.get('mode') as Mode;
  const mode = wanted in tools ? wanted : 'inbox';
  const [title, Tool] = tools[mode];
  return (
    <ServerWindow params={params} title={t(title)}>
      {(server) => (
        <div className="admin-view" data-mode={mode}>
          <Tool server={server} params={params} />
        </div>
      )}
    </ServerWindow>
  );
}
