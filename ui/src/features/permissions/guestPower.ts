import { errorKind, request } from '../../backend/backend';
import { needed } from '../../stores/rights';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import { type Change, worth } from './values';

// Who may change permissions can give himself all others. Nobody wants that for everybody who comes.

export const givesPower = ({ permission, before, after }: Change): boolean =>
  needed.changePermissions.includes(permission) && worth(after) > worth(before);

// What is to be said before this holder gets such power: nothing unless strangers have it then.
export async function guestRisk(
  server: Server,
  { subject, name }: Change['holder'],
): Promise<string | undefined> {
  if (subject.kind === 'channel') return t('permissions.riskOfChannel', { name });
  if (!('groupId' in subject)) return undefined;
  const form = await request('connection:get-editable-server-properties', onServer(server)).catch(
    (error: unknown) => {
      if (errorKind(error) === 'not-allowed') return null; // who may not see whose group it is is not asked
      throw error;
    },
  );
  const target = subject.kind === 'server-group' ? 'server' : 'channel';
  const isGuests = form?.[`virtualserver_default_${target}_group`] === subject.groupId;
  return isGuests ? t('serverEdit.riskOfGroup', { name }) : undefined;
}
