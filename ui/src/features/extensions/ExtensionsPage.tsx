import { FilePlus2, FolderOpen, Import, RotateCw, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { bindingLabel } from '../../actions/hotkeys';
import { errorKind, quietly, request } from '../../backend/backend';
import type { Theme } from '../../backend/theme';
import { Failure } from '../../components/Failure';
import { useOnFocus } from '../../components/useOnFocus';
import { useWork } from '../../components/useWork';
import { openDialog, run } from '../../stores/dialogs';
import { useStore } from '../../stores/store';
import { ownLookKeys, theme } from '../../stores/theme';
import { t } from '../../texts';
import { Catalog } from './Catalog';

const choose = (id: string) => run(request('theme:set-active', { id }));

// The page for themes: the program's own look, and the themes that the user has installed.
export default function ExtensionsPage() {
  const active = useStore(theme);
  const [themes, setThemes] = useState<Theme[]>([]);
  const { error, work } = useWork();
  const read = () => quietly(request('theme:list').then(setThemes));
  useOnFocus(read); // the user may have put files into the folder
  // When the list of themes has changed, the backend sends the active theme again. So each time the active
  // theme arrives, the list is loaded again.
  useEffect(read, [active]);

  return (
    <>
      <section className="kq-card" aria-labelledby="themes-title">
        <h3 id="themes-title">{t('themes.title')}</h3>
        <div role="radiogroup" aria-labelledby="themes-title">
          {[{ id: '', name: t('themes.own') }, ...themes].map((each: Theme) => (
            <ThemeLine key={each.id} theme={each} isActive={each.id === active.id} />
          ))}
        </div>
        <p className="hint">{t('themes.wayOut', { keys: bindingLabel(ownLookKeys) })}</p>
        <div className="button-row start">
          <button className="kq-btn" onClick={() => work(importTheme)}>
            <Import size={15} aria-hidden />
            {t('themes.import')}
          </button>
          <button className="kq-btn" onClick={askName}>
            <FilePlus2 size={15} aria-hidden />
            {t('themes.fromTemplate')}
          </button>
          <button className="kq-btn" onClick={() => run(request('theme:open-folder', {}))}>
            <FolderOpen size={15} aria-hidden />
            {t('common.openFolder')}
          </button>
        </div>
        <Failure text={error} />
      </section>
      <Catalog type="theme" installed={themes} />
    </>
  );
}

function ThemeLine({ theme, isActive }: { theme: Theme; isActive: boolean }) {
  const { id, name, author, version, mistake } = theme;
  const about = [author, version, mistake].filter(Boolean).join(' · ');
  const tool = (label: string, Icon: typeof Trash2, onClick: () => void) => (
    <button className="icon-btn" title={label} aria-label={`${label}: ${name}`} onClick={onClick}>
      <Icon size={15} />
    </button>
  );
  return (
    <div className="theme-line">
      <label className="choice">
        <input
          type="radio"
          name="theme"
          checked={isActive}
          onChange={() => choose(id)}
          // a click on the active theme loads it again, because its files may have changed
          onClick={() => isActive && choose(id)}
        />
        <bdi>{name}</bdi>
        {about && <bdi className="hint">{about}</bdi>}
      </label>
      {id && isActive && tool(t('themes.reload'), RotateCw, () => choose(id))}
      {id && tool(t('common.openFolder'), FolderOpen, () => run(request('theme:open-folder', { id })))}
      {id && tool(t('common.delete'), Trash2, () => askDelete(id, name))}
    </div>
  );
}

async function importTheme(): Promise<void> {
  try {
    await request('theme:import');
  } catch (error) {
    if (errorKind(error) !== 'import-cancelled') throw error;
  }
}

function askName(): void {
  openDialog({
    title: t('themes.newTitle'),
    text: t('themes.newText'),
    input: { label: t('themes.name'), initial: t('themes.newName'), required: true, maxLength: 60 },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('themes.create'),
        kind: 'primary',
        run: (name) => request('theme:create-from-template', name),
      },
    ],
  });
}

function askDelete(id: string, name: string): void {
  openDialog({
    title: t('themes.deleteTitle', { name }),
    text: t('themes.deleteText'),
    buttons: [
      { label: t('common.cancel') },
      { label: t('common.delete'), kind: 'danger', run: () => request('theme:delete', { id }) },
    ],
  });
}
