import { UserMinus, UserPlus } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { keepingWindowOpen } from '../../actions/oneByOne';
import { errorText, request } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { folded, searchFor } from '../../components/search';
import { useCalmRows } from '../../components/useCalmRows';
import { useOnFocus } from '../../components/useOnFocus';
import { run } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import { confirmLeave } from './assign';
import type { Group, GroupMember } from '../../backend/permissions';
import { useMay } from '../../stores/rights';
import { isStandardGroup, normalizedName, ambiguousNames } from './groups';
import { confirmJoin } from './guestPower';
import { databaseIdOf, type Person, usePeople } from './peopleSearch';
import { SearchField } from './PickList';

interface MembersProps {
  server: Server;
  group: Group;
}

// The members of a group. A click removes a member, and a search finds people to add.
export function Members({ server, group }: MembersProps) {
  const { id: groupId } = group;
  const [members, setMembers] = useState<GroupMember[]>();
  const [isStandard, setStandard] = useState(false);
  const [failure, setFailure] = useState('');
  const [search, setSearch] = useState('');
  const found = usePeople(server, search);
  const may = useMay(server.id);
  const box = useRef<HTMLDivElement>(null);
  // Whether the user has selected this group with the keyboard. The keyboard focus then stays in the list of
  // groups, and the search field must not take it.
  const [isChoosing] = useState(() => document.querySelector('.pick-list :focus-visible') !== null);

  const read = async () => {
    try {
      const now = await request('permissions:list-group-clients', { ...onServer(server), groupId });
      setStandard(now.length === 0 && (await isStandardGroup(server, 'server', groupId)));
      setMembers(now);
      setFailure('');
    } catch (error) {
      setFailure(errorText(error));
    }
  };
  useOnFocus(() => void read()); // other administrators add people, too

  const nameOf = ({ nickname, uniqueId, clientDatabaseId }: GroupMember) =>
    nickname ?? server.tree.clientByUid(uniqueId ?? '')?.meta.nickname ?? `#${clientDatabaseId}`;
  // Moves the focus to the search field, because the clicked button has disappeared together with its row.
  const goOn = () => box.current?.querySelector('input')?.focus();
  const isMember = ({ uniqueId, clientDatabaseId }: Pick<Person, 'uniqueId' | 'clientDatabaseId'>) =>
    members?.some(
      (each) => each.clientDatabaseId === clientDatabaseId || Boolean(uniqueId && each.uniqueId === uniqueId),
    );
  // Removes a member. The row is still visible for a moment after the click, so a second click on it is
  // ignored.
  const remove = ({ clientDatabaseId, uniqueId = '' }: GroupMember) =>
    keepingWindowOpen(async () => {
      if (!isMember({ clientDatabaseId, uniqueId })) return;
      const isSelf = Boolean(uniqueId) && uniqueId === server.tree.self.get()?.meta.uid;
      if (isSelf && !(await confirmLeave(group))) return;
      await request('permissions:remove-group-client', { ...onServer(server), groupId, clientDatabaseId });
      await read();
      goOn();
    });
  const add = (person: Person) =>
    keepingWindowOpen(async () => {
      if (isMember(person) || !(await confirmJoin(server, [person.name], group))) return;
      const clientDatabaseId = await databaseIdOf(server, person);
      await request('permissions:add-group-client', { ...onServer(server), groupId, clientDatabaseId });
      setSearch('');
      await read();
      goOn();
    });
  const wanted = search.trim();
  const now = useMemo(() => {
    const isFound = searchFor(wanted);
    return {
      newcomers: wanted ? found.people.filter((person) => !isMember(person)) : [],
      shown: members?.filter((member) => isFound(folded(nameOf(member)))),
    };
  }, [found.people, members, wanted]);
  const { rows, onPointerMove } = useCalmRows(now, '');
  const { newcomers, shown } = rows;
  const [only, ...others] = newcomers;
  // If several people have the same name, their unique ids are shown, too. Otherwise somebody could take the
  // name of the administrator's friend, and the administrator might add the wrong person to the group.
  const twins = ambiguousNames([...newcomers.map(({ name }) => name), ...(members ?? []).map(nameOf)]);
  const nameLine = (name: string, uniqueId = '') => (
    <span title={uniqueId} dir="auto">
      {name}
      {twins.has(normalizedName(name)) && <small className="hint"> {uniqueId}</small>}
    </span>
  );
  return (
    <div ref={box} className="group-members">
      {may('i_group_member_add_power') && (
        <SearchField
          label={t('permissions.addMember')}
          value={search}
          autoFocus={!isChoosing}
          onChange={setSearch}
          onEnter={() => {
            // ignores Enter while the list still shows the results of the previous search
            if (rows !== now) return;
            // Enter adds the found person to the group, but only if the search has a single match. If there
            // are several matches, Enter moves the focus to the button of the first one, and the user has to
            // press Enter again. Members of the group count as matches, too: a search for a member must not
            // add somebody with a similar name.
            if (only && others.length === 0 && shown?.length === 0 && found.isComplete) run(add(only));
            else box.current?.querySelector<HTMLElement>('li .kq-btn')?.focus();
          }}
        />
      )}
      <Failure text={failure || found.failure} />
      <ul aria-label={t('permissions.members')} onPointerMove={onPointerMove} onPointerDown={onPointerMove}>
        {newcomers.map((person) => (
          <li key={person.key}>
            {nameLine(person.name, person.uniqueId)}
            <button className="kq-btn" onClick={() => run(add(person))}>
              <UserPlus size={15} />
              {t('permissions.add')}
            </button>
          </li>
        ))}
        {shown?.map((member) => (
          <li key={member.clientDatabaseId}>
            {nameLine(nameOf(member), member.uniqueId)}
            {may('i_group_member_remove_power') && (
              <button
                className="icon-btn"
                title={t('permissions.removeMember', { name: nameOf(member) })}
                aria-label={t('permissions.removeMember', { name: nameOf(member) })}
                onClick={() => run(remove(member))}
              >
                <UserMinus size={16} />
              </button>
            )}
          </li>
        ))}
      </ul>
      {members?.length === 0 && !search.trim() && (
        <p className="hint">{t(isStandard ? 'permissions.everybodyElse' : 'permissions.noMembers')}</p>
      )}
      {search.trim() && newcomers.length === 0 && shown?.length === 0 && (
        <p className="hint">{t('permissions.nobodyFound')}</p>
      )}
      {wanted && found.isMore && <p className="hint">{t('permissions.morePeople')}</p>}
    </div>
  );
}
