import { Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { bindingLabel, changeWhispers } from '../../actions/hotkeys';
import type { WhisperHold } from '../../backend/voice';
import { folded, searchFor } from '../../components/search';
import { Setting } from '../../components/Setting';
import { askBeforeLeaving, useUnsaved } from '../../components/unsaved';
import { useEscape } from '../../components/useEscape';
import { openDialog } from '../../stores/dialogs';
import { connections, type Server, type ServerStatus } from '../../stores/servers';
import { settings } from '../../stores/settings';
import { Store, useStore } from '../../stores/store';
import { compareNames, t } from '../../texts';
import { BackgroundKeys } from './BackgroundKeys';
import { TalkKey } from './TalkKey';

// Asks the user before a whisper key is deleted. If they still press the key by habit, they talk to everybody
// instead of the chosen people.
const askDelete = ({ id, label }: WhisperHold): void =>
  void openDialog({
    title: t('whisper.deleteTitle', { name: label }),
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('common.delete'),
        kind: 'danger',
        run: () => changeWhispers(settings.get().whisperHolds.filter((each) => each.id !== id)),
      },
    ],
  });

// Keys for whispering: while the user holds one, only the chosen people and channels hear them.
export function WhisperPage() {
  const { whisperHolds } = useStore(settings);
  const { active } = useStore(connections);
  const [edited, setEdited] = useState<WhisperHold | null>(null);

  // Saves the settings for one whisper key. If the user has chosen a key that another whisper already uses,
  // the other whisper loses its key.
  function keep(hold: WhisperHold): void {
    const others = whisperHolds.map((each) =>
      each.binding === hold.binding ? { ...each, binding: '' } : each,
    );
    const isNew = whisperHolds.every(({ id }) => id !== hold.id);
    changeWhispers(
      isNew ? [...others, hold] : others.map((each) => (each.id === hold.id ? hold : each)),
      hold.binding,
    );
    setEdited(null);
  }

  if (edited) {
    return <Editor hold={edited} server={active} save={keep} cancel={() => setEdited(null)} />;
  }
  return (
    <>
      <p className="hint settings-intro">{t('whisper.intro')}</p>
      {whisperHolds.length > 0 && (
        <section className="kq-card">
          {whisperHolds.map((hold) => (
            <Setting
              key={hold.id}
              title={hold.label}
              hint={`${hold.binding ? bindingLabel(hold.binding) : t('keys.none')} · ${t('whisper.targets', { count: hold.targetCount })}`}
            >
              <span className="button-row">
                <button className="kq-btn" onClick={() => setEdited(hold)}>
                  {t('common.edit')}
                </button>
                <button
                  className="icon-btn"
                  aria-label={t('whisper.delete', { name: hold.label })}
                  title={t('whisper.delete', { name: hold.label })}
                  onClick={() => askDelete(hold)}
                >
                  <Trash2 size={15} />
                </button>
              </span>
            </Setting>
          ))}
        </section>
      )}
      {whisperHolds.length > 0 && <BackgroundKeys shown={whisperHolds.map(({ id }) => id)} />}
      <button
        className="kq-btn"
        onClick={() =>
          setEdited({
            id: crypto.randomUUID(),
            label: '',
            binding: '',
            targetCount: 0,
            targetUids: [],
            targetChannelIds: [],
          })
        }
      >
        <Plus size={15} />
        {t('whisper.add')}
      </button>
    </>
  );
}

const nowhere = new Store<ServerStatus>({ state: 'disconnected', error: '', info: null });

interface EditorProps {
  hold: WhisperHold;
  server: Server | null;
  save: (hold: WhisperHold) => void;
  cancel: () => void;
}

function Editor({ hold, server, save, cancel }: EditorProps) {
  const [now, setNow] = useState(hold);
  useUnsaved(now !== hold);
  useEscape(() => askBeforeLeaving(cancel));
  const { targetUids, targetChannelIds } = now;
  const count = targetUids.length + targetChannelIds.length + Number(now.toChosen ?? false);
  // Channel ids are only valid on their own server. If the channels of this whisper key are on another
  // server, they are not shown here. They stay stored until the user chooses channels on this server.
  const here = useStore(server?.status ?? nowhere).info?.uniqueId ?? undefined;
  const isElsewhere = (of: WhisperHold) => Boolean(of.server && of.server !== here);
  const channels = isElsewhere(now) ? [] : targetChannelIds;
  const names = [
    ...targetUids.map((uid) => now.names?.[uid]),
    ...channels.map((id) => server?.tree.channel(`ch-${id}`)?.name),
  ];
  const usualLabel = names.filter(Boolean).join(', ').slice(0, 40) || bindingLabel(now.binding);
  const toggle = <T,>(list: T[], item: T): T[] =>
    list.includes(item) ? list.filter((each) => each !== item) : [...list, item];

  return (
    <section className="kq-card spacious">
      <label className="field">
        <span>{t('whisper.name')}</span>
        <input
          type="text"
          autoFocus
          maxLength={40}
          placeholder={usualLabel}
          value={now.label}
          onChange={(event) => setNow({ ...now, label: event.target.value })}
        />
      </label>
      <TalkKey
        title={t('whisper.key')}
        binding={now.binding}
        onChange={(binding) => setNow({ ...now, binding })}
      />
      <div className="field">
        <span>{t('whisper.who')}</span>
        {server ? (
          <Targets
            server={server}
            uids={targetUids}
            names={now.names ?? {}}
            channels={channels}
            toggleUid={(uid, name) =>
              setNow({ ...now, targetUids: toggle(targetUids, uid), names: { ...now.names, [uid]: name } })
            }
            toggleChannel={(id) => setNow({ ...now, server: here, targetChannelIds: toggle(channels, id) })}
          />
        ) : (
          <p className="hint">{t('whisper.notConnected')}</p>
        )}
        {server && isElsewhere(hold) && hold.targetChannelIds.length > 0 && (
          <p className="hint">{t('whisper.elsewhere')}</p>
        )}
        <label className="check">
          <input
            type="checkbox"
            checked={now.toChosen ?? false}
            onChange={({ target }) => setNow({ ...now, toChosen: target.checked })}
          />
          {t('whisper.toChosen')}
        </label>
      </div>
      <div className="button-row">
        <button className="kq-btn" onClick={cancel}>
          {t('common.cancel')}
        </button>
        <button
          className="kq-btn kq-btn-primary"
          disabled={!now.binding || count === 0}
          onClick={() =>
            save({
              ...now,
              server: now.server ?? here,
              label: now.label.trim() || usualLabel,
              targetCount: count,
            })
          }
        >
          {t('common.save')}
        </button>
      </div>
    </section>
  );
}

interface TargetsProps {
  server: Server;
  uids: string[];
  names: Record<string, string>;
  channels: number[];
  toggleUid: (uid: string, name: string) => void;
  toggleChannel: (id: number) => void;
}

function Targets({ server, uids, names, channels, toggleUid, toggleChannel }: TargetsProps) {
  const [search, setSearch] = useState('');
  useStore(server.tree.shape);
  const isFound = searchFor(search);
  const fits = (name: string) => isFound(folded(name));
  const here = new Map(
    server.tree
      .clients()
      .filter(({ meta }) => meta.uid && !meta.isSelf)
      .map(({ meta }) => [meta.uid!, meta.nickname]),
  );
  // Includes chosen people who are offline, so that the user can remove them.
  const [chosen] = useState(uids);
  const people = [
    ...here,
    ...chosen.filter((uid) => !here.has(uid)).map((uid) => [uid, names[uid] ?? uid] as const),
  ]
    .filter(([, name]) => fits(name))
    .sort(([a, one], [b, other]) => Number(here.has(a)) - Number(here.has(b)) || compareNames(one, other));
  const rooms = server.tree.channels().filter(({ name, flags }) => !flags.includes('spacer') && fits(name));
  return (
    <>
      <input
        type="search"
        value={search}
        placeholder={t('whisper.search')}
        aria-label={t('whisper.search')}
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || !search) return;
          event.preventDefault();
          setSearch('');
        }}
      />
      <div className="whisper-targets" tabIndex={-1}>
        {people.slice(0, 100).map(([uid, name]) => (
          <label key={uid} className="check">
            <input type="checkbox" checked={uids.includes(uid)} onChange={() => toggleUid(uid, name)} />
            <span dir="auto">{name}</span>
            {!here.has(uid) && <small className="hint">{t('permissions.notThere')}</small>}
          </label>
        ))}
        {rooms.slice(0, 100).map(({ id, name, meta }) => (
          <label key={id} className="check">
            <input
              type="checkbox"
              checked={channels.includes(Number(meta.cid))}
              onChange={() => toggleChannel(Number(meta.cid))}
            />
            <span dir="auto"># {name}</span>
          </label>
        ))}
        {people.length + rooms.length === 0 && <p className="hint">{t('whisper.nobody')}</p>}
      </div>
    </>
  );
}
