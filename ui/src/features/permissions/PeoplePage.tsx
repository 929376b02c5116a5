import { User } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { errorText, request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { Failure } from '../../components/Failure';
import { useOnFocus } from '../../components/useOnFocus';
import { run } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { isClient, useNode } from '../../stores/channelTree';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { askChannel } from './ChannelList';
import { channelNumber, channelPicks } from './channelPicks';
import type { Editing } from './editing';
import { type Effective, effectiveValues, type Source } from './effective';
import { normalizedName, ambiguousNames, useGroups } from './groups';
import { databaseIdOf, type Person, personOf, usePeople } from './peopleSearch';
import { Gone, bestMatch, PickList, SearchField } from './PickList';
import { ValuesPane } from './ValuesPane';

export function PeoplePage({ editing }: { editing: Editing }) {
  const { server, params } = editing;
  const [search, setSearch] = useState('');
  // True after the user has pressed Enter in the search field. The best match is selected once the search is
  // complete.
  const [isMeant, setMeant] = useState(false);
  const { people, isMore, isComplete, failure } = usePeople(server, search);
  const person = useStore(editing.person);

  // Selects a person and loads their permissions. If the user selects another person before the answer
  // arrives, the answer is ignored.
  const show = async (picked: Person) => {
    editing.person.set({ ...picked, clientDatabaseId: picked.clientDatabaseId ?? 0 });
    const clientDatabaseId = await databaseIdOf(server, picked);
    const now = editing.person.get();
    if (now?.key !== picked.key) return;
    editing.pages.client.show({ kind: 'client', clientDatabaseId }, picked.name);
    editing.person.set({ ...picked, clientDatabaseId });
  };
  useEffect(() => {
    if (!isMeant || !isComplete) return;
    setMeant(false);
    const meant = bestMatch(search, people);
    if (meant) run(show(meant));
  }, [isMeant, isComplete]);
  const wanted = params.get('tab') === 'client' ? Number(params.get('clientId')) : 0;
  // The person is looked up in the tree, because the list may not contain everybody.
  const client = server.tree.client(`u-${wanted}`);
  const first = wanted ? client && personOf(client) : people[0];
  useEffect(() => {
    if (!person && first) run(show(first)); // selects a person when the page opens
  }, [person, people]);
  // If several people have the same name, their unique ids are shown, too. Otherwise somebody could take the
  // name of the administrator's friend, and the administrator might give permissions to the wrong person.
  const others = people.filter(({ key }) => key !== person?.key);
  const twins = ambiguousNames([...(person ? [person] : []), ...others].map(({ name }) => name));
  const twinId = ({ name, uniqueId }: Person) => (twins.has(normalizedName(name)) ? uniqueId : '');

  return (
    <>
      <div className="side-list">
        <SearchField
          label={t('permissions.findPerson')}
          value={search}
          onChange={(text) => {
            setMeant(false);
            setSearch(text);
          }}
          onEnter={() => setMeant(search.trim() !== '')}
        />
        <Failure text={failure} />
        <PickList
          label={t('permissions.page.client')}
          picks={people.map((each) => ({
            id: each.key,
            name: each.name,
            icon: <User size={15} aria-hidden />,
            detail: [each.clientId === null && t('permissions.notThere'), twinId(each)]
              .filter(Boolean)
              .join(' · '),
          }))}
          chosen={person?.key ?? null}
          onPick={(key) => {
            setMeant(false);
            run(show(people.find((each) => each.key === key)!));
          }}
        />
        {isMore && <p className="hint">{t('permissions.morePeople')}</p>}
      </div>
      {!person && !first && people.length > 0 && <Gone />}
      {/* After Enter, the permissions are hidden until the search is complete. Otherwise the user could
          change those of the previous person. */}
      {person && !isMeant && person.clientDatabaseId > 0 && (
        <PersonValues key={person.key} editing={editing} person={person} twinId={twinId(person)} />
      )}
    </>
  );
}

const other = 'other';

interface PersonValuesProps {
  editing: Editing;
  person: Person & { clientDatabaseId: number };
  twinId: string; // the person's unique id if somebody else has a similar name, otherwise ''
}

function PersonValues({ editing, person, twinId }: PersonValuesProps) {
  const { server, pages } = editing;
  const values = pages.client;
  const held = useStore(values.held);
  const shape = useStore(server.tree.shape);
  const channels = useMemo(() => channelPicks(server), [server, shape]);
  const scope = held && 'channelId' in held.subject ? `ch-${held.subject.channelId}` : '';
  const channel = channels.find(({ id }) => id === scope);
  const channelName = useRef<string>(undefined);
  if (channel) channelName.current = channel.name;
  const { clientDatabaseId, name } = person;
  // A person can have different permissions in each channel. The page shows those in the channel that the
  // user has selected. If none is selected, it uses the person's current channel, or else the first channel.
  const login = person.uniqueId ? server.tree.clientByUid(person.uniqueId) : undefined;
  const there = useNode(server.tree, login?.id ?? '');
  const channelId = scope || (there?.parentId ?? person.channelId) || channels[0]?.id;
  const groups = there && isClient(there) ? `${there.meta.serverGroups} ${there.meta.channelGroup}` : '';
  const { effective, failure } = useEffective(server, clientDatabaseId, channelId, groups, held?.entries);
  const nameSource = useSourceNames(server);

  const chooseScope = (id: string) =>
    id
      ? values.show({ kind: 'client-channel', clientDatabaseId, channelId: channelNumber(id) }, name)
      : values.show({ kind: 'client', clientDatabaseId }, name);
  return (
    <section className="editor" aria-label={name}>
      <header className="permission-head person">
        <User size={15} aria-hidden />
        <h2 title={name} dir="auto">
          {name}
          {twinId && <small className="hint"> {twinId}</small>}
        </h2>
        <Choice
          label={t('permissions.where')}
          value={scope}
          options={[
            { value: '', label: t('permissions.everywhere') },
            ...(channel
              ? [{ value: channel.id, label: t('permissions.onlyIn', { name: channel.name }) }]
              : []),
            { value: other, label: t('permissions.inChannel') },
          ]}
          onChange={(wanted) =>
            wanted === other
              ? askChannel(server, t('permissions.inChannelOf', { name }), t('permissions.show'), chooseScope)
              : chooseScope(wanted)
          }
        />
      </header>
      <Failure text={failure} />
      {scope && !channel ? (
        <Gone name={channelName.current} />
      ) : (
        <ValuesPane editing={editing} values={values} effective={effective} nameSource={nameSource} />
      )}
    </section>
  );
}

// Loads the permissions that a person has in a channel, from all their groups together. They are loaded again
// when the person's groups change and when the window gets the focus. Servers send no event when the
// permissions of a group change.
function useEffective(
  server: Server,
  clientDatabaseId: number,
  channel: string | undefined,
  groups: string,
  entries: unknown,
): { effective?: ReadonlyMap<number, Effective>; failure: string } {
  const [answer, setAnswer] = useState<{
    of: string;
    effective?: ReadonlyMap<number, Effective>;
    failure: string;
  }>();
  const of = `${clientDatabaseId} ${channel}`;
  const [visits, setVisits] = useState(0);
  // loads the permissions when the page opens, and again whenever the window gets the focus
  useOnFocus(() => setVisits((count) => count + 1));
  useEffect(() => {
    if (visits === 0) return;
    let isWanted = true;
    const read = async () =>
      request('connection:get-permission-overview', {
        ...onServer(server),
        clientDatabaseId,
        channelId: channel ? channelNumber(channel) : undefined,
      });
    read().then(
      (overview) => isWanted && setAnswer({ of, effective: effectiveValues(overview ?? []), failure: '' }),
      (error: unknown) => isWanted && setAnswer({ of, failure: errorText(error) }),
    );
    return () => void (isWanted = false);
  }, [server, of, groups, entries, visits]);
  return answer?.of === of ? answer : { failure: '' };
}

function useSourceNames(server: Server): (source: Source) => string {
  const serverGroups = useGroups(server.id, 'server');
  const channelGroups = useGroups(server.id, 'channel');
  return useCallback(
    ({ kind, groupId }) => {
      if (!groupId) return t(`permissions.source.${kind as 'client' | 'channel' | 'client-channel'}`);
      const groups = kind === 'server-group' ? serverGroups : channelGroups;
      const name =
        groups?.find(({ id }) => id === groupId)?.name ?? t('permissions.hiddenGroup', { id: groupId });
      return kind === 'server-group' ? name : t('permissions.source.channel-group', { name });
    },
    [serverGroups, channelGroups],
  );
}
