import '../../components/sideList.css';
import { UserPlus } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { keepingWindowOpen } from '../../actions/oneByOne';
import { errorText, request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { Failure } from '../../components/Failure';
import { openDialog, run, showFailure } from '../../stores/dialogs';
import { onLogin, onServer, type Server } from '../../stores/servers';
import { Store } from '../../stores/store';
import { t } from '../../texts';
import { permissionTitle } from '../permissions/catalog';
import { NumberCell } from '../permissions/NumberCell';
import { confirmOverwrite } from '../permissions/overwriting';
import { databaseIdOf, type Person, usePeople } from '../permissions/peopleSearch';
import { SearchField } from '../permissions/PickList';
import type { Playlist } from './channels';
import { neededPermission, playlistParts, powerPermission, useMayWith } from './useMayWith';

// Each action on a playlist has two permissions. These are their names. `demands`: the power that the
// playlist requires for the action. `powers`: the power that a single person has for the action on this
// playlist.
const demands = playlistParts.map(neededPermission);
const powers = playlistParts.map(powerPermission);

interface PlaylistPermissionsProps {
  server: Server;
  playlists: Playlist[] | null;
  own: number | undefined; // the playlist of the bot for which the window was opened
  nameOf: (playlist: Playlist) => string;
  failure: string;
}

export function PlaylistPermissions({ server, playlists, own, nameOf, failure }: PlaylistPermissionsProps) {
  const [chosen, setChosen] = useState<number>();
  if (!playlists) return failure ? <Failure text={failure} /> : <p className="hint">{t('form.loading')}</p>;
  const shown =
    playlists.find(({ id }) => id === chosen) ?? playlists.find(({ id }) => id === own) ?? playlists[0];
  if (!shown) return <p className="hint">{t('bot.noPlaylists')}</p>;
  return (
    <div className="playlist-permissions">
      <div className="field">
        <span>{t('bot.playlist')}</span>
        <Choice
          label={t('bot.playlist')}
          value={String(shown.id)}
          options={playlists.map((each) => ({ value: String(each.id), label: nameOf(each) }))}
          onChange={(id) => setChosen(Number(id))}
        />
      </div>
      <Permissions key={shown.id} server={server} playlistId={shown.id} />
    </div>
  );
}

const everybody = 0;

// Resolves when the latest change of a permission is stored. The next change waits for it, even if the user
// has selected another playlist in the meantime.
let lastChange: Promise<unknown> = Promise.resolve();

function Permissions({ server, playlistId }: { server: Server; playlistId: number }) {
  const [people, setPeople] = useState<{ id: number; name: string }[]>([]);
  const [person, setPerson] = useState(everybody);
  const shown = useRef(person);
  shown.current = person;
  const [values, setValues] = useState<Record<string, number>>();
  const [failure, setFailure] = useState('');
  const asked = useRef(0);
  const mayChange = useMayWith(server, playlistId)('permission_modify');
  const of = useCallback(
    (id: number) => ({ ...onServer(server), playlistId, ...(id && { clientDatabaseId: id }) }),
    [server, playlistId],
  );

  const valuesOf = useCallback(
    async (id: number) => {
      const { general, client } = await request('bot:playlist-permissions', of(id));
      return id ? (client ?? {}) : general;
    },
    [of],
  );
  const read = useCallback(
    async (id: number) => {
      const mine = ++asked.current;
      try {
        const now = await valuesOf(id);
        if (mine !== asked.current) return;
        setValues(now);
        setFailure('');
      } catch (error) {
        if (mine === asked.current) setFailure(errorText(error));
      }
    },
    [valuesOf],
  );
  useEffect(() => {
    let isWanted = true;
    asked.current++; // ignores answers to earlier requests, which are about the previously selected person
    setValues(undefined);
    const readSoon = () => void lastChange.then(() => (isWanted ? read(person) : undefined));
    readSoon();
    // Loads the permissions again after a new login, because the page may still show a change that has never
    // reached the server.
    const end = onLogin((connectionId) => connectionId === server.id && readSoon());
    return () => {
      isWanted = false;
      end();
    };
  }, [server, read, person]);

  useEffect(() => {
    let isWanted = true;
    const name = async (id: number) => {
      const known = await request('connection:get-client-db-info', {
        ...onServer(server),
        clientDatabaseId: id,
      }).catch(() => null);
      return { id, name: known?.nickname || t('admin.number', { id }) };
    };
    request('bot:playlist-permission-clients', of(everybody))
      .then((ids) => Promise.all(ids.map(name)))
      .then(
        (found) => isWanted && setPeople(found),
        (error: unknown) => isWanted && showFailure(errorText(error)),
      );
    return () => void (isWanted = false);
  }, [server, of]);

  const store = async (permission: string, value: number | undefined) => {
    const theirs = (await valuesOf(person))[permission];
    const isNew = theirs !== values?.[permission] && theirs !== value;
    const conflict = { permission, field: 'value', theirs, mine: value } as const;
    if (isNew && !(await confirmOverwrite(t('bot.playlist'), [conflict]))) return;
    await request('bot:playlist-set-permission', { ...of(person), permission, value: value ?? null });
  };
  const change = (permission: string, value: number | undefined) => {
    let mine = 0;
    // Shows the new value of the permission at once, before the server has answered. If the user has already
    // selected another person, nothing changes, because the page shows that person's values.
    if (shown.current === person) {
      mine = ++asked.current; // ignores answers to earlier requests, which do not contain this change
      setValues((now) => {
        const { [permission]: _, ...others } = now ?? {};
        return value === undefined ? others : { ...now, [permission]: value };
      });
    }
    const done = lastChange
      .then(() => store(permission, value))
      .finally(() => (mine === asked.current ? read(person) : undefined));
    lastChange = done.catch(() => {});
    // the window stays open until the change is saved, because users often type a number and close the window
    // at once
    return keepingWindowOpen(() => done);
  };
  const add = async (somebody: Person) => {
    const id = await databaseIdOf(server, somebody);
    setPeople((before) =>
      before.some((each) => each.id === id) ? before : [...before, { id, name: somebody.name }],
    );
    setPerson(id);
  };
  const askPerson = () => {
    const wish = new Store<Person | null>(null);
    openDialog({
      title: t('bot.choosePersonTitle'),
      content: <PersonSearch server={server} wish={wish} />,
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('permissions.add'),
          kind: 'primary',
          run: async () => {
            const somebody = wish.get();
            if (!somebody) throw new Error(t('bot.nobodyChosen'));
            await add(somebody);
          },
        },
      ],
    });
  };
  // The page always lists the permissions for the actions on a playlist (`usual`). It lists any other
  // permission only if that permission has a value.
  const usual = person ? powers : demands;
  const names = [...usual, ...Object.keys(values ?? {}).filter((name) => !usual.includes(name))];
  return (
    <>
      <div className="field">
        <span>{t('bot.holdsFor')}</span>
        <div className="person-choice">
          <Choice
            label={t('bot.holdsFor')}
            value={String(person)}
            options={[
              { value: String(everybody), label: t('bot.everybody') },
              ...people.map(({ id, name }) => ({ value: String(id), label: name })),
            ]}
            onChange={(id) => setPerson(Number(id))}
          />
          {mayChange && (
            <button className="kq-btn" onClick={askPerson}>
              <UserPlus size={15} />
              {t('bot.choosePerson')}
            </button>
          )}
        </div>
      </div>
      <Failure text={failure} />
      {!mayChange && <p className="hint">{t('bot.onlyLook')}</p>}
      {values && (
        <fieldset disabled={!mayChange}>
          {names.map((name) => (
            <div key={name} className={name in values ? 'playlist-permission is-set' : 'playlist-permission'}>
              <span title={name}>{permissionTitle(name)}</span>
              <NumberCell
                permission={name}
                label={permissionTitle(name)}
                value={values[name]}
                onChange={(value) => run(change(name, value))}
              />
            </div>
          ))}
        </fieldset>
      )}
    </>
  );
}

function PersonSearch({ server, wish }: { server: Server; wish: Store<Person | null> }) {
  const [search, setSearch] = useState('');
  const [picked, setPicked] = useState('');
  const { people, isComplete, isMore, failure } = usePeople(server, search);
  const isPlayer = ({ clientId }: Person) => server.tree.client(`u-${clientId}`)?.type === 'bot';
  const shown = people.filter((person) => person.uniqueId && !isPlayer(person));
  // If the search finds only one person, that person is selected. A person who is not in the visible list is
  // never selected.
  const only = isComplete && search.trim() && shown.length === 1 ? shown[0] : undefined;
  const chosen = only ?? shown.find(({ key }) => key === picked) ?? null;
  useEffect(() => wish.set(chosen), [chosen?.key]);
  const find = (text: string) => {
    setSearch(text);
    setPicked('');
  };
  return (
    <>
      <SearchField label={t('table.search')} value={search} onChange={find} autoFocus />
      <Failure text={failure} />
      <ul className="found-people">
        {shown.map((person) => (
          <li key={person.key}>
            <button
              type="button"
              className="side-item"
              aria-current={person.key === chosen?.key}
              onClick={() => setPicked(person.key)}
            >
              <bdi>{person.name}</bdi>
            </button>
          </li>
        ))}
      </ul>
      {shown.length === 0 && <p className="hint">{t('permissions.nobodyFound')}</p>}
      {isMore && <p className="hint">{t('permissions.morePeople')}</p>}
    </>
  );
}
