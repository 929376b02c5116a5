import '../../components/sideList.css';
import './profiles.css';
import { Check, ClipboardPaste, Copy, Download, KeyRound, Plus } from 'lucide-react';
import { useState } from 'react';
import { request } from '../../backend/backend';
import { hasEnded } from '../../backend/connection';
import type { Identity } from '../../backend/identity';
import { askBeforeLeaving, useUnsaved } from '../../components/unsaved';
import { useOnFocus } from '../../components/useOnFocus';
import { WindowFrame } from '../../components/WindowFrame';
import { openDialog, run, showNotice } from '../../stores/dialogs';
import { namesText, t } from '../../texts';

// The user's identities: the keys by which servers recognise them.
export default function ProfilesWindow() {
  const [identities, setIdentities] = useState<Identity[]>([]);
  const [activeId, setActiveId] = useState('');
  const [chosen, setChosen] = useState('');
  const [isConnected, setConnected] = useState(false);

  async function refresh(): Promise<void> {
    const [list, active, { connections }] = await Promise.all([
      request('identity:list'),
      request('identity:get-active'),
      request('connection:list'),
    ]);
    setIdentities(list);
    setActiveId(active.id);
    setConnected(connections.some(({ state }) => !hasEnded(state)));
  }
  useOnFocus(() => run(refresh()));

  async function importFile(): Promise<void> {
    const identity = await request('identity:import-file');
    if (identity) setChosen(identity.id);
    await refresh();
  }
  function askKey(): void {
    openDialog({
      title: t('profiles.importTitle'),
      input: { label: t('profiles.key'), type: 'password', required: true },
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('common.save'),
          kind: 'primary',
          run: async (privateKey) => {
            setChosen((await request('identity:import', { name: '', privateKey })).id);
            await refresh();
          },
        },
      ],
    });
  }
  async function importOld(): Promise<void> {
    const { imported, skipped } = await request('identity:import-legacy');
    showNotice(t('profiles.importedOld', { imported, skipped }));
    await refresh();
  }

  const identity = identities.find(({ id }) => id === (chosen || activeId)) ?? identities[0];
  return (
    <WindowFrame title={t('profiles.windowTitle')} className="with-side-list">
      <div className="side-list">
        <ul>
          {identities.map(({ id, name }) => (
            <li key={id}>
              <button
                className="side-item"
                aria-current={id === identity?.id}
                onClick={() => id !== identity?.id && askBeforeLeaving(() => setChosen(id))}
              >
                <KeyRound size={15} aria-hidden />
                <span dir="auto">{name}</span>
                {id === activeId && <Check size={15} role="img" aria-label={t('profiles.active')} />}
              </button>
            </li>
          ))}
        </ul>
        <button className="kq-btn" onClick={() => run(request('app:open-profile-create-window'))}>
          <Plus size={15} />
          {t('profiles.new')}
        </button>
        <div className="side-buttons">
          <button className="kq-btn" onClick={() => askBeforeLeaving(() => run(importFile()))}>
            <Download size={15} />
            {t('profiles.import')}
          </button>
          <button className="kq-btn" onClick={() => askBeforeLeaving(askKey)}>
            <ClipboardPaste size={15} />
            {t('profiles.importText')}
          </button>
        </div>
        <button className="kq-btn" onClick={() => run(importOld())}>
          {t('profiles.importOld')}
        </button>
      </div>
      {identity && (
        <Details
          key={identity.id}
          identity={identity}
          isActive={identity.id === activeId}
          isConnected={isConnected}
          isLast={identities.length === 1}
          refresh={refresh}
        />
      )}
    </WindowFrame>
  );
}

interface DetailsProps {
  identity: Identity;
  isActive: boolean;
  isConnected: boolean;
  isLast: boolean;
  refresh: () => Promise<void>;
}

function Details({ identity, isActive, isConnected, isLast, refresh }: DetailsProps) {
  const { id, uniqueId, securityLevel } = identity;
  const [name, setName] = useState(identity.name);
  useUnsaved(name !== identity.name && name.trim() !== identity.name);

  async function askDelete(): Promise<void> {
    const favorites = (await request('bookmarks:list')).filter(({ identityId }) => identityId === id);
    const names = favorites.length > 0 && namesText(favorites.map(({ label, address }) => label || address));
    openDialog({
      title: t('profiles.deleteTitle', { name: identity.name }),
      text: [t('profiles.deleteText'), names && t('profiles.deleteFavorites', { names })]
        .filter(Boolean)
        .join('\n'),
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('common.delete'),
          kind: 'danger',
          run: async () => {
            await request('identity:delete', { id });
            await refresh();
          },
        },
      ],
    });
  }
  const rename = () => run(request('identity:rename', { id, name: name.trim() }).then(refresh));

  return (
    <section className="kq-card editor">
      <div className="editor-content">
        <label className="field">
          <span>{t('profiles.name')}</span>
          <span className="field-with-button">
            <input
              type="text"
              maxLength={60}
              value={name}
              onChange={(event) => setName(event.target.value)}
            />
            <button
              className="kq-btn"
              disabled={!name.trim() || name.trim() === identity.name}
              onClick={rename}
            >
              {t('common.save')}
            </button>
          </span>
        </label>
        {uniqueId && (
          <div className="field">
            <span>{t('profiles.uniqueId')}</span>
            <span className="field-with-button">
              <code className="unique-id" dir="auto">
                {uniqueId}
              </code>
              <button
                className="icon-btn"
                title={t('profiles.copy')}
                aria-label={t('profiles.copy')}
                onClick={() =>
                  run(navigator.clipboard.writeText(uniqueId).then(() => showNotice(t('profiles.copied'))))
                }
              >
                <Copy size={15} />
              </button>
            </span>
          </div>
        )}
        <div className="field">
          <span>{t('profiles.level')}</span>
          <div>{securityLevel}</div>
          <span className="hint">{t('profiles.levelHint')}</span>
        </div>
        <p className="hint">{t('profiles.backup')}</p>
        {isActive && isConnected && <p className="hint">{t('profiles.activeLater')}</p>}
      </div>
      <div className="editor-buttons">
        <button className="kq-btn" disabled={isLast} onClick={() => run(askDelete())}>
          {t('common.delete')}
        </button>
        <button className="kq-btn" onClick={() => run(request('identity:export-file', { id }))}>
          {t('profiles.export')}
        </button>
        <span />
        {isActive ? (
          <p className="is-active">
            <Check size={15} aria-hidden />
            {t('profiles.active')}
          </p>
        ) : (
          <button
            className="kq-btn kq-btn-primary"
            onClick={() => run(request('identity:set-active', { id }).then(refresh))}
          >
            {t('profiles.activate')}
          </button>
        )}
      </div>
    </section>
  );
}
