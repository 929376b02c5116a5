import '../../components/sideList.css';
import '../../components/fields.css';
import './permissions.css';
import { Undo2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Tab, TabList, TabPanel, Tabs } from 'react-aria-components';
import { errorText, request } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { WindowFrame } from '../../components/WindowFrame';
import { onServer, type Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import { useServer, useServerName } from '../../components/ServerWindow';
import type { WindowProps } from '../feature';
import { permissionTitle, type Section, sectionsOf } from './catalog';
import { ChannelsPage } from './ChannelsPage';
import { type Editing, pageNames, type PageName } from './editing';
import { GroupsPage } from './GroupsPage';
import { mayChange } from './ownPower';
import { PeoplePage } from './PeoplePage';
import { SearchField } from './PickList';
import { Values } from './values';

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
        <p className="hint">{t(server ? 'admin.serverGone' : 'status.none')}</p>
      )}
    </WindowFrame>
  );
}

function Editor({ server, params }: { server: Server; params: URLSearchParams }) {
  const [sections, setSections] = useState<Section[]>();
  const [failure, setFailure] = useState('');
  const read = async () => {
    try {
      setSections(sectionsOf(await request('permissions:get-catalog', onServer(server))));
      setFailure('');
    } catch (error) {
      setFailure(errorText(error));
    }
  };
  useEffect(() => void read(), [server]);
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

const pause = 5_000; // milliseconds

function Pages({ server, sections, params }: PagesProps) {
  const [page, setPage] = useState<PageName>(
    () => pageNames.find((name) => name === params.get('tab')) ?? 'server-group',
  );
  const [editing] = useState<Editing>(() => {
    const values = () =>
      new Values(
        server.id,
        () => onServer(server),
        (changes) => mayChange(server, changes),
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
  // Other administrators change things, too, and servers do not tell. Whoever sees an old value saves it with a tick.
  useEffect(() => {
    if (!isConnected) return;
    const read = () => void values.read();
    read();
    window.addEventListener('focus', read);
    const timer = setInterval(() => document.visibilityState === 'visible' && read(), pause);
    return () => {
      window.removeEventListener('focus', read);
      clearInterval(timer);
    };
  }, [values, isConnected]);
  return (
    <Tabs
      className="form-tabs permission-editor"
      selectedKey={page}
      onSelectionChange={(key) => setPage(key as PageName)}
    >
      <div className="permission-tools">
        <TabList aria-label={t('permissions.whose')}>
          {pageNames.map((each) => (
            <Tab key={each} id={each}>
              {t(`permissions.page.${each}`)}
            </Tab>
          ))}
        </TabList>
        <Tools editing={editing} values={values} />
      </div>
      {pageNames.map((each) => (
        <TabPanel key={each} id={each} className="permission-page">
          {each === 'server-group' && <GroupsPage editing={editing} target="server" />}
          {each === 'channel-group' && <GroupsPage editing={editing} target="channel" />}
          {each === 'channel' && <ChannelsPage editing={editing} />}
          {each === 'client' && <PeoplePage editing={editing} />}
        </TabPanel>
      ))}
    </Tabs>
  );
}

function Tools({ editing: { filter }, values }: { editing: Editing; values: Values }) {
  const { search, onlySet } = useStore(filter);
  const last = useStore(values.done, (done) => done.at(-1));
  useEffect(() => {
    // In a field the keys undo what was written there.
    const undo = (event: KeyboardEvent) => {
      if (event.ctrlKey && event.key === 'z' && !(event.target as Element).matches('input'))
        void values.undo();
    };
    window.addEventListener('keydown', undo);
    return () => window.removeEventListener('keydown', undo);
  }, [values]);
  const [first, more] = last ?? [];
  const undone =
    first &&
    t('permissions.undoOf', {
      name: first.holder.name,
      what: more ? t('permissions.copied') : permissionTitle(first.permission),
    });
  return (
    <>
      <button
        className="icon-btn"
        disabled={!last}
        title={undone ?? t('permissions.undo')}
        aria-label={undone ?? t('permissions.undo')}
        onClick={() => void values.undo()}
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
