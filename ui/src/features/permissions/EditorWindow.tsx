import '../../components/sideList.css';
import '../../components/fields.css';
import './permissions.css';
import { Undo2 } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { latinLetterOf } from '../../actions/hotkeys';
import { isHeld } from '../../actions/onePress';
import { errorText, request } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { neighbour } from '../../components/tabs';
import { WindowFrame } from '../../components/WindowFrame';
import { run, showNotice } from '../../stores/dialogs';
import { catalogOf } from '../../stores/rights';
import { onServer, type Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import { NoServer, useServer, useServerName } from '../../components/ServerWindow';
import type { WindowProps } from '../feature';
import { permissionTitle, type Section, sectionsOf } from './catalog';
import { ChannelsPage } from './ChannelsPage';
import { type Editing, pageNames, type PageName } from './editing';
import { GroupsPage } from './GroupsPage';
import { confirmOverwrite } from './overwriting';
import { confirmChange } from './ownPower';
import { PeoplePage } from './PeoplePage';
import { SearchField } from './PickList';
import { type Change, sameSubject, Values } from './values';

export default function EditorWindow({ params }: WindowProps) {
  const server = useServer(params);
  const name = useServerName(server);
  return (
    <WindowFrame
      title={name ? t('permissions.windowOf', { name }) : t('permissions.windowTitle')}
      className="permission-window"
    >
      {server && name !== undefined ? (
        <Editor server={server} params={params} />
      ) : (
        <NoServer wasThere={server !== null} />
      )}
    </WindowFrame>
  );
}

function Editor({ server, params }: { server: Server; params: URLSearchParams }) {
  const [sections, setSections] = useState<Section[] | null>(() => {
    const known = catalogOf(server.id);
    return known && sectionsOf(known);
  });
  const [failure, setFailure] = useState('');
  const read = async () => {
    try {
      setSections(sectionsOf(await request('permissions:get-catalog', onServer(server))));
      setFailure('');
    } catch (error) {
      setFailure(errorText(error));
    }
  };
  useEffect(() => void (sections ?? read()), [server]);
  if (sections) return <Pages server={server} sections={sections} params={params} />;
  if (!failure) return <p className="hint">{t('form.loading')}</p>;
  return (
    <div className="permission-unread">
      <Failure text={failure} />
      <button className="kq-btn" onClick={() => void read()}>
        {t('common.tryAgain')}
      </button>
    </div>
  );
}

interface PagesProps {
  server: Server;
  sections: Section[];
  params: URLSearchParams;
}

const pause = 5_000; // milliseconds until the permissions are loaded again

function Pages({ server, sections, params }: PagesProps) {
  const [page, setPage] = useState<PageName>(
    () => pageNames.find((name) => name === params.get('tab')) ?? 'server-group',
  );
  const [editing] = useState<Editing>(() => {
    const values = () =>
      new Values(
        server.id,
        () => onServer(server),
        (changes) => confirmChange(server, changes),
        confirmOverwrite,
      );
    return {
      server,
      sections,
      params,
      filter: new Store({ search: '', onlySet: false }),
      person: new Store(null),
      pages: { 'server-group': values(), 'channel-group': values(), channel: values(), client: values() },
      open: setPage,
    };
  });
  const values = editing.pages[page];
  const isConnected = useStore(server.status, ({ state }) => state === 'connected');
  // Reloads the permissions every 5 s and when the window gets the focus. Other administrators may change
  // them, and servers send no event for that. A change that is based on outdated values could undo theirs.
  useEffect(() => {
    if (!isConnected) return;
    const read = () => void values.refresh();
    read();
    window.addEventListener('focus', read);
    const timer = setInterval(() => document.visibilityState === 'visible' && read(), pause);
    return () => {
      window.removeEventListener('focus', read);
      clearInterval(timer);
    };
  }, [values, isConnected]);
  return (
    <div className="form-tabs permission-editor">
      <div className="permission-tools">
        <PageTabs page={page} open={setPage} />
        <Tools editing={editing} values={values} />
      </div>
      <div key={page} role="region" aria-labelledby={`tab-${page}`} className="permission-page">
        {page === 'server-group' && <GroupsPage editing={editing} target="server" />}
        {page === 'channel-group' && <GroupsPage editing={editing} target="channel" />}
        {page === 'channel' && <ChannelsPage editing={editing} />}
        {page === 'client' && <PeoplePage editing={editing} />}
      </div>
    </div>
  );
}

// The tabs of the permission editor. It does not use `FormTabs`, because they keep all pages in memory and
// take twice as long to draw.
function PageTabs({ page, open }: { page: PageName; open: (page: PageName) => void }) {
  const move = (event: KeyboardEvent) => {
    const next =
      event.key === 'Home'
        ? pageNames[0]
        : event.key === 'End'
          ? pageNames.at(-1)
          : neighbour([...pageNames], pageNames.indexOf(page), event);
    if (!next) return;
    event.preventDefault();
    open(next);
    document.getElementById(`tab-${next}`)?.focus();
  };
  return (
    <div role="tablist" aria-label={t('permissions.whose')} onKeyDown={move}>
      {pageNames.map((each) => (
        <div
          key={each}
          id={`tab-${each}`}
          role="tab"
          aria-selected={each === page}
          tabIndex={each === page ? 0 : -1}
          onClick={() => open(each)}
        >
          {t(`permissions.page.${each}`)}
        </div>
      ))}
    </div>
  );
}

const wordsOf = ([first, more]: Change[]) => ({
  name: first!.holder.name,
  what: more ? t('permissions.copied') : permissionTitle(first!.permission),
});

function Tools({ editing: { filter }, values }: { editing: Editing; values: Values }) {
  const { search, onlySet } = useStore(filter);
  const last = useStore(values.done, (done) => done.at(-1));
  const undo = async () => {
    const taken = await values.undo();
    const subject = taken[0]?.holder.subject;
    // If the undone change was in another group than the selected one, or for another person, the page does
    // not show it. So a message tells the user what was undone.
    if (subject && !sameSubject(subject, values.held.get()?.subject))
      showNotice(t('permissions.undone', wordsOf(taken)));
  };
  useEffect(() => {
    // In a text field Ctrl+Z undoes what was typed there.
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      const isWriting = (event.target as Element).matches('input:not([type="checkbox"])');
      if (event.ctrlKey && latinLetterOf(event) === 'z' && !isWriting && !isHeld(event)) run(undo());
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [values]);
  const undoOf = last && t('permissions.undoOf', wordsOf(last));
  return (
    <>
      <button
        className="icon-btn"
        disabled={!last}
        title={undoOf ?? t('permissions.undo')}
        aria-label={undoOf ?? t('permissions.undo')}
        onClick={() => run(undo())}
      >
        <Undo2 size={16} />
      </button>
      <label className="check">
        <input
          type="checkbox"
          checked={onlySet}
          onChange={({ target }) => filter.change({ onlySet: target.checked })}
        />
        {t('permissions.onlySet')}
      </label>
      <SearchField
        label={t('permissions.search')}
        value={search}
        onChange={(next) => filter.change({ search: next })}
      />
    </>
  );
}
