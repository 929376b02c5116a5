import './plugins.css';
import { Blocks, FolderOpen, FolderPlus, Import, RotateCw, ShieldCheck, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { installPlugin } from '../../actions/installPlugin';
import { errorKind, onEvent, request } from '../../backend/backend';
import { EmptyState } from '../../components/EmptyState';
import { Failure } from '../../components/Failure';
import { useOnFocus } from '../../components/useOnFocus';
import { useWork } from '../../components/useWork';
import { openDialog, run } from '../../stores/dialogs';
import { refreshAfterChanges } from '../../stores/refreshAfterChanges';
import { withoutControls, say, t } from '../../texts';
import { Catalog } from '../extensions/Catalog';
import type { Plugin } from './channels';
import { askToTurnOn, showRights } from './rights';

// The page for plugins: programs by other people that run inside this one.
export default function PluginsPage() {
  const [plugins, setPlugins] = useState<Plugin[] | null>(null);
  const [read] = useState(() => refreshAfterChanges(() => request('plugins:list').then(setPlugins)));
  const { error, work } = useWork();
  useOnFocus(read); // the user may have added or removed plugin folders
  useEffect(() => onEvent('plugins:on-changed', read), []);
  if (!plugins) return null;
  return (
    <>
      <section className="kq-card">
        <div className="button-row start">
          <button className="kq-btn" onClick={() => work(installFile)}>
            <Import size={15} aria-hidden />
            {t('plugins.importFile')}
          </button>
          <button className="kq-btn" onClick={() => work(installFolder)}>
            <FolderPlus size={15} aria-hidden />
            {t('plugins.importFolder')}
          </button>
          <button className="kq-btn" onClick={() => run(request('plugins:open-folder', {}))}>
            <FolderOpen size={15} aria-hidden />
            {t('plugins.folder')}
          </button>
        </div>
        <Failure text={error} />
      </section>
      <div className="plugin-catalog">
        <Catalog type="plugin" installed={plugins} />
      </div>
      <section className="kq-card">
        {plugins.length === 0 && <EmptyState Icon={Blocks}>{t('plugins.empty')}</EmptyState>}
        {plugins.map((plugin) => (
          <PluginLine key={plugin.id} plugin={plugin} />
        ))}
      </section>
    </>
  );
}

async function installFile(): Promise<void> {
  const filters = [{ name: 'ZIP', extensions: ['zip'] }];
  const path = await request('app:show-open-dialog', { title: t('plugins.importFile'), filters });
  if (typeof path === 'string') await installPlugin({ path });
}

async function installFolder(): Promise<void> {
  const chosen = await request('app:choose-folder', { title: t('plugins.importFolder'), names: [] });
  if (chosen) await installPlugin({ path: chosen.folder });
}

function askDelete({ id, name }: Plugin): void {
  openDialog({
    title: t('plugins.deleteTitle', { name: withoutControls(name) }),
    text: t('plugins.deleteText'),
    buttons: [
      { label: t('common.cancel') },
      { label: t('common.delete'), kind: 'danger', run: () => request('plugins:uninstall', { id }) },
    ],
  });
}

function PluginLine({ plugin }: { plugin: Plugin }) {
  const { id, version, description, enabled, starting, newPermissions, canOpenUi, unreadable } = plugin;
  const isWaiting = waitsForUser(plugin);
  const name = withoutControls(plugin.name);
  const tool = (label: string, Icon: typeof RotateCw, onClick: () => void) => (
    <button className="icon-btn" title={label} aria-label={`${label}: ${name}`} onClick={onClick}>
      <Icon size={15} />
    </button>
  );
  function turn(): void {
    if (enabled) run(request('plugins:disable', { id }));
    else if (newPermissions) askToTurnOn(plugin, turnOn);
    else turnOn();
  }
  const turnOn = () => run(start(request('plugins:enable', { id })));

  return (
    <div className="setting plugin">
      <div>
        <bdi>{name}</bdi> <bdi className="hint">{version}</bdi>
        {description && (
          <div className="hint">
            <bdi>{description}</bdi>
          </div>
        )}
        <Status plugin={plugin} agree={turnOn} />
      </div>
      {canOpenUi && !starting && !isWaiting && (
        <button
          className="kq-btn"
          aria-label={`${t('common.open')}: ${name}`}
          onClick={() => run(start(request('plugins:open-ui', { id })))}
        >
          {t('common.open')}
        </button>
      )}
      <div className="plugin-tools">
        {enabled &&
          !isWaiting &&
          tool(t('plugins.restart'), RotateCw, () => run(start(request('plugins:restart', { id }))))}
        {!unreadable && tool(t('plugins.rights'), ShieldCheck, () => showRights(plugin))}
        {tool(t('common.openFolder'), FolderOpen, () => run(request('plugins:open-folder', { id })))}
        {tool(t('common.delete'), Trash2, () => askDelete(plugin))}
      </div>
      <input
        type="checkbox"
        className="switch"
        checked={enabled}
        disabled={unreadable}
        aria-label={name}
        onChange={turn}
      />
    </div>
  );
}

// Whether a plugin does not start because the user first has to accept its new permissions. A plugin that is
// already running may have new permissions, too, but the user only has to accept them before its next start.
const waitsForUser = ({ enabled, running, newPermissions }: Plugin) =>
  enabled && !running && newPermissions !== undefined;

// Waits until a plugin has started. If the plugin fails to start, this function throws no error, because the
// page shows the reason beside the plugin.
async function start(work: Promise<unknown>): Promise<void> {
  try {
    await work;
  } catch (error) {
    if (errorKind(error) !== 'plugin-start') throw error;
  }
}

function Status({ plugin, agree }: { plugin: Plugin; agree: () => void }) {
  const { enabled, running, starting, error, errorWords = '', mistake } = plugin;
  if (waitsForUser(plugin))
    return (
      <div className="hint">
        {t('plugins.waits')}{' '}
        <button className="link-btn" onClick={() => askToTurnOn(plugin, agree)}>
          {t('plugins.review')}
        </button>
      </div>
    );
  if (error && running) return <div className="plugin-failure">{t('plugins.silent')}</div>;
  if (error)
    return (
      <details className="plugin-failure">
        <summary>{t('plugins.failed')}</summary>
        {say(errorWords)}
      </details>
    );
  if (starting && !mistake) return <div className="hint">{t('plugins.starting')}</div>;
  if (running && enabled && mistake)
    return (
      <details className="hint">
        <summary>{t(starting ? 'plugins.startsWithMistake' : 'plugins.mistake')}</summary>
        {mistake}
      </details>
    );
  if (running) return <div className="hint">{t(enabled ? 'plugins.running' : 'plugins.stopping')}</div>;
  if (enabled) return <div className="hint">{t('plugins.notRunning')}</div>;
  if (!plugin.newPermissions) return null;
  return (
    <div>
      <button className="link-btn" onClick={() => askToTurnOn(plugin, agree)}>
        {t('plugins.review')}
      </button>
    </div>
  );
}
