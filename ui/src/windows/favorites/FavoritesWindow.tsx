import '../../components/sideList.css';
import { Download, Plug, Plus, Star, Upload } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { connectFavorite } from '../../actions/connect';
import { onPastedLink, partsOf, readLink } from '../../actions/connectLink';
import type { ConnectLink } from '../../backend/app';
import { request } from '../../backend/backend';
import type { Bookmark } from '../../backend/bookmarks';
import { ForumAccountField, useForumAccount } from '../../components/connect/ForumAccountField';
import { IdentityField } from '../../components/connect/IdentityField';
import { EmptyState } from '../../components/EmptyState';
import { hasUnsaved, askBeforeLeaving, useUnsaved } from '../../components/unsaved';
import { useOnFocus } from '../../components/useOnFocus';
import { WindowFrame } from '../../components/WindowFrame';
import { bookmarks, refreshBookmarks } from '../../stores/bookmarks';
import { openDialog, run, showNotice } from '../../stores/dialogs';
import { cleanAddress } from '../../stores/serverAddress';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t, type TextKey } from '../../texts';

export default function FavoritesWindow() {
  const list = useStore(bookmarks);
  const [chosen, setChosen] = useState<string | null>(null);
  const [isNew, setNew] = useState(false);
  const bookmark = isNew ? undefined : (list.find(({ id }) => id === chosen) ?? list[0]);

  function show(id: string | null): void {
    setNew(false);
    setChosen(id);
  }
  // While there are no favourites, the window shows a form for the first one. This form disappears when the
  // list is loaded again and now contains favourites. So call `stay` before the list is loaded: it keeps the
  // form open if the user has filled in something.
  const stay = () => void (bookmarks.get().length === 0 && hasUnsaved() && setNew(true));
  useOnFocus(() => {
    stay();
    refreshBookmarks();
  });
  async function importFile(): Promise<void> {
    stay();
    const imported = await request('bookmarks:import-file');
    if (imported) bookmarks.set(imported);
  }
  // Asks whether to export the passwords, too. The user may want to give the file to friends.
  function exportFile(): void {
    const save = (withPasswords: boolean) => request('bookmarks:export-file', { withPasswords });
    if (list.every(({ password, channelPassword }) => !password && !channelPassword)) return run(save(false));
    openDialog({
      title: t('favorites.passwords'),
      text: t('favorites.passwordsText'),
      buttons: [
        { label: t('common.cancel') },
        { label: t('favorites.withPasswords'), run: () => save(true) },
        { label: t('favorites.withoutPasswords'), kind: 'primary', run: () => save(false) },
      ],
    });
  }
  async function importOld(): Promise<void> {
    stay();
    // The identities must be imported first, because favourites refer to them by their ids.
    await request('identity:import-legacy').catch(() => {});
    const { imported, skipped } = await request('bookmarks:import-legacy');
    showNotice(t('profiles.importedOld', { imported, skipped }));
    bookmarks.set(await request('bookmarks:list'));
  }
  async function save(changed: Bookmark): Promise<void> {
    const now = await request('bookmarks:save', changed);
    bookmarks.set(now);
    // Shows the saved favourite. If it is new, `changed` has no id for it. The backend has just given it one,
    // and has added it at the end of the list.
    show(changed.id || (now.at(-1)?.id ?? null));
  }

  return (
    <WindowFrame title={t('window.favorites')} className="with-side-list">
      <div className="side-list">
        <ul>
          {list.map(({ id, label, address }) => (
            <li key={id}>
              <button
                className="side-item"
                aria-current={id === bookmark?.id}
                onClick={() => id !== bookmark?.id && askBeforeLeaving(() => show(id))}
                onDoubleClick={() => run(connectFavorite(list.find((each) => each.id === id)!))}
              >
                <Star size={15} aria-hidden />
                <span dir="auto">
                  {label}
                  <small>{address}</small>
                </span>
              </button>
            </li>
          ))}
        </ul>
        {list.length === 0 && <EmptyState Icon={Star}>{t('favorites.empty')}</EmptyState>}
        <div className="side-buttons">
          {/* If there is no favourite yet, the window already shows the form for a new one. This button then
              does not ask about unsaved input. */}
          <button
            className="kq-btn"
            onClick={() => isNew || (bookmark ? askBeforeLeaving(() => setNew(true)) : setNew(true))}
          >
            <Plus size={15} />
            {t('favorites.add')}
          </button>
          <button
            className="icon-btn"
            title={t('favorites.import')}
            aria-label={t('favorites.import')}
            onClick={() => run(importFile())}
          >
            <Download size={16} />
          </button>
          <button
            className="icon-btn"
            title={t('favorites.export')}
            aria-label={t('favorites.export')}
            disabled={list.length === 0}
            onClick={exportFile}
          >
            <Upload size={16} />
          </button>
        </div>
        <button className="kq-btn" onClick={() => run(importOld())}>
          {t('profiles.importOld')}
        </button>
      </div>
      {(bookmark || isNew || list.length === 0) && (
        <Editor
          key={bookmark?.id ?? 'new'}
          bookmark={bookmark ?? { id: '', label: '', address: '', nickname: settings.get().nickname }}
          takesFocus={isNew}
          save={save}
        />
      )}
    </WindowFrame>
  );
}

const texts: [keyof Bookmark, TextKey, string][] = [
  ['label', 'favorites.name', 'text'],
  ['address', 'connect.address', 'text'],
  ['nickname', 'connect.nickname', 'text'],
  ['password', 'connect.password', 'password'],
  ['defaultChannel', 'connect.channel', 'text'],
  ['channelPassword', 'connect.channelPassword', 'password'],
];

interface EditorProps {
  bookmark: Bookmark;
  takesFocus: boolean;
  save: (bookmark: Bookmark) => Promise<void>;
}

function Editor({ bookmark, takesFocus, save }: EditorProps) {
  const [now, setNow] = useState(bookmark);
  const [shown, setShown] = useState(bookmark);
  const account = useForumAccount();
  const isKnown = bookmark.id !== '';
  // The favourite was changed by an import or by another window. The form shows the new values, but keeps the
  // fields that the user has edited.
  if (isKnown && bookmark !== shown) {
    setShown(bookmark);
    const names = Object.keys(now) as (keyof Bookmark)[];
    const own = names.filter((name) => (now[name] || '') !== (shown[name] || ''));
    setNow({ ...bookmark, ...Object.fromEntries(own.map((name) => [name, now[name]])) });
  }
  const isChanged = (Object.keys(now) as (keyof Bookmark)[]).some(
    (name) => (now[name] || '') !== (bookmark[name] || ''),
  );

  useUnsaved(isChanged);

  function askDelete(): void {
    openDialog({
      title: t('favorites.deleteTitle', { name: bookmark.label }),
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('common.delete'),
          kind: 'danger',
          run: async () => bookmarks.set(await request('bookmarks:delete', { id: bookmark.id })),
        },
      ],
    });
  }
  function take(link: ConnectLink, before = ''): void {
    const { privilegeKey, nickname, ...rest } = partsOf(link, before || bookmark.address);
    setNow((entered) => ({ ...entered, ...rest, nickname: nickname ?? entered.nickname }));
    if (privilegeKey) showNotice(t('favorites.withoutKey'), true);
  }
  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    const link = await readLink(now.address);
    if (link) take(link);
    else {
      const trimmed = { ...now, label: now.label.trim(), address: cleanAddress(now.address) };
      setNow(trimmed);
      run(save(trimmed));
    }
  }

  return (
    <form className="kq-card editor" onSubmit={(event) => void submit(event)}>
      <div className="editor-content">
        <div className="editor-fields">
          {texts.map(([name, label, type]) => (
            <label key={name} className="field">
              <span>{t(label)}</span>
              <input
                type={type}
                autoFocus={takesFocus && name === 'label'}
                required={name === 'label' || name === 'address'}
                spellCheck={false}
                value={String(now[name] ?? '')}
                onChange={(event) => setNow({ ...now, [name]: event.target.value })}
                onPaste={name === 'address' ? onPastedLink(take) : undefined}
              />
            </label>
          ))}
          <IdentityField value={now.identityId} onChange={(identityId) => setNow({ ...now, identityId })} />
        </div>
        <label className="check">
          <input
            type="checkbox"
            checked={now.autoConnect ?? false}
            onChange={(event) => setNow({ ...now, autoConnect: event.target.checked })}
          />
          {t('favorites.autoConnect')}
        </label>
        <ForumAccountField
          account={account}
          value={now.useForumIdentity}
          onChange={(useForumIdentity) => setNow({ ...now, useForumIdentity })}
        />
      </div>
      <div className="editor-buttons">
        {isKnown && (
          <button type="button" className="kq-btn" onClick={askDelete}>
            {t('common.delete')}
          </button>
        )}
        <span />
        <button className={isKnown ? 'kq-btn' : 'kq-btn kq-btn-primary'} disabled={isKnown && !isChanged}>
          {t('common.save')}
        </button>
        {isKnown && (
          <button
            type="button"
            className="kq-btn kq-btn-primary"
            onClick={({ detail }) => detail < 2 && run(connectFavorite(now))}
          >
            <Plug size={15} />
            {t('connect.connect')}
          </button>
        )}
      </div>
    </form>
  );
}
