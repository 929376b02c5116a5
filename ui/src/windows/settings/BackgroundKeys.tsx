import { chooseDesktopShortcuts } from '../../actions/hotkeys';
import { request } from '../../backend/backend';
import { Setting, Switch } from '../../components/Setting';
import { run } from '../../stores/dialogs';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { t } from '../../texts';

// Shows which hotkeys work while another program has the focus. On Wayland, only the desktop can see these
// keys. Some desktops offer global shortcuts, which the user chooses in the desktop's own settings. `shown`
// has the ids of the hotkeys on this page.
export function BackgroundKeys({ shown }: { shown: string[] }) {
  const state = useStore(voice);
  const { desktopShortcuts: isWanted } = useStore(settings);
  if (!state || state.keysEverywhere) return null;
  const keys = state.desktopShortcuts;
  if (!keys) return <p className="hint settings-intro">{t('backgroundKeys.impossible')}</p>;
  const chosen = [...new Set(shown.flatMap((id) => keys[id] ?? []))].join(', ');
  return (
    <section className="kq-card">
      <Switch
        title={t('backgroundKeys.use')}
        hint={t('backgroundKeys.useHint')}
        isOn={isWanted}
        onChange={chooseDesktopShortcuts}
      />
      {isWanted && (
        <Setting
          title={t('backgroundKeys.chosen')}
          hint={chosen ? <bdi>{chosen}</bdi> : t('backgroundKeys.none')}
        >
          {state.isGnome ? (
            <span className="hint">{t('backgroundKeys.onGnome')}</span>
          ) : (
            <button className="kq-btn" onClick={() => run(request('voice:open-desktop-shortcuts'))}>
              {t('backgroundKeys.choose')}
            </button>
          )}
        </Setting>
      )}
    </section>
  );
}
