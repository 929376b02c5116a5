import { oneByOne } from '../../actions/oneByOne';
import { request } from '../../backend/backend';
import { openDialog } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import { ChannelList, type Chosen, chosenIn } from './ChannelList';
import { withUniqueNames, useGroups } from './groups';

export interface Receiver {
  name: string;
  databaseId: () => Promise<number>;
}

// Lets the user assign a channel group to people, in one or more channels. The people may be in other
// channels or offline.
export function askChannelGroup(server: Server, people: Receiver[]): void {
  const chosen: Chosen = new Store<ReadonlySet<string>>(new Set());
  const group = new Store(0);
  const [first] = people;
  openDialog({
    title:
      people.length === 1
        ? t('channelGroups.of', { name: first!.name })
        : t('channelGroups.ofMany', { count: people.length }),
    content: (
      <>
        <Groups server={server} group={group} />
        <ChannelList server={server} chosen={chosen} isMany />
      </>
    ),
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('channelGroups.give'),
        kind: 'primary',
        run: async () => {
          const channelGroupId = group.get();
          if (!channelGroupId) throw new Error(t('channelGroups.choose'));
          const gifts = people.flatMap((person) =>
            chosenIn(server, chosen).map((channelId) => ({ person, channelId })),
          );
          const give = oneByOne(
            gifts,
            ({ person, channelId }) => `${person.name}, ${server.tree.get(channelId)?.name ?? ''}`,
            async ({ person, channelId }) =>
              request('connection:set-client-channel-group', {
                ...onServer(server),
                channelId,
                clientDatabaseId: await person.databaseId(),
                channelGroupId,
              }),
          );
          await give();
        },
      },
    ],
  });
}

function Groups({ server, group }: { server: Server; group: Store<number> }) {
  const groups = withUniqueNames(useGroups(server.id, 'channel') ?? []);
  const now = useStore(group);
  return (
    <fieldset className="checks group-choice">
      <legend>{t('channelGroups.title')}</legend>
      {groups
        .filter(({ type }) => type === 1)
        .map(({ id, name }) => (
          <label key={id} className="check">
            <input type="radio" name="group" checked={id === now} onChange={() => group.set(id)} />
            <span dir="auto">{name}</span>
          </label>
        ))}
    </fieldset>
  );
}
