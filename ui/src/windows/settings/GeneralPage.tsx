import { useEffect, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import { holdWindow } from '../../backend/closing';
import type { Autostart } from '../../backend/app';
import { Choice } from '../../components/Choice';
import { Setting, Switch } from '../../components/Setting';
import { run } from '../../stores/dialogs';
import { changeSettings, settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { theme } from '../../stores/theme';
import { currentLanguage, languages, t } from '../../texts';

// True after the user has chosen a language. The page is then created again, and the language field gets the
// focus back, so that keyboard users can continue there.
let choosesLanguage = false;

export function GeneralPage() {
  const { colorScheme, loadsPreviews, closing } = useStore(settings);
  const hasTheme = useStore(theme, ({ id }) => id !== '');

  useEffect(() => void (choosesLanguage = false), []);

  function chooseLanguage(language: string): void {
    choosesLanguage = language !== currentLanguage();
    changeSettings({ language });
    run(request('app:sync-application-language', { language }));
  }

  return (
    <>
      <section className="kq-card">
        <Setting title={t('settings.language')}>
          <Choice
            label={t('settings.language')}
            value={currentLanguage()}
            options={languages.map(({ code, name }) => ({ value: code, label: name, language: code }))}
            onChange={chooseLanguage}
            autoFocus={choosesLanguage}
          />
        </Setting>
        <Setting
          title={t('settings.colors')}
          hint={
            <>
              {hasTheme && t('settings.colorsOfTheme')}{' '}
              <button
                className="link-btn"
                onClick={() => run(request('app:open-settings-window', { page: 'extensions' }))}
              >
                {t('settings.themes')}
              </button>
            </>
          }
        >
          <Choice
            label={t('settings.colors')}
            value={colorScheme}
            options={[
              { value: 'dark', label: t('settings.dark') },
              { value: 'light', label: t('settings.light') },
            ]}
            onChange={(scheme) => changeSettings({ colorScheme: scheme })}
          />
        </Setting>
      </section>
      <section className="kq-card">
        <Setting title={t('settings.closing')}>
          <Choice
            label={t('settings.closing')}
            value={closing}
            options={[
              { value: 'ask', label: t('settings.closingAsk') },
              { value: 'hide', label: t('quit.hide') },
              { value: 'quit', label: t('quit.confirm') },
            ]}
            onChange={(wanted) => changeSettings({ closing: wanted })}
          />
        </Setting>
      </section>
      <section className="kq-card">
        <Switch
          title={t('settings.linkPreviews')}
          hint={t('settings.linkPreviewsHint')}
          isOn={loadsPreviews}
          onChange={(on) => changeSettings({ loadsPreviews: on, previewsExplained: true })}
        />
      </section>
      <AutostartCard />
      <QuitMessageCard />
    </>
  );
}

// This card loads its own data. It is a separate component, so that only this card is rendered again when the
// data arrives, and not the whole page.
function AutostartCard() {
  const [autostart, setAutostart] = useState<Autostart | null>(null);
  useEffect(() => quietly(request('app:get-autostart').then(setAutostart)), []);
  if (autostart?.supported === false) return null;
  const isEnabled = autostart?.enabled === true;
  const change = (part: { enabled?: boolean; startHidden?: boolean }) =>
    run(request('app:set-autostart', part).then(setAutostart));
  return (
    <section className="kq-card">
      <Switch title={t('settings.autostart')} isOn={isEnabled} onChange={(enabled) => change({ enabled })} />
      <Switch
        title={t('settings.startHidden')}
        isOn={isEnabled && autostart.startHidden}
        disabled={!isEnabled}
        onChange={(startHidden) => change({ startHidden })}
      />
    </section>
  );
}

function QuitMessageCard() {
  const [message, setMessage] = useState('');
  const [isTouched, setTouched] = useState(false);
  useEffect(() => {
    quietly(request('connection:get-quit-message').then((stored) => setMessage(stored ?? '')));
  }, []);
  useEffect(() => (isTouched ? holdWindow() : undefined), [isTouched]);
  return (
    <section className="kq-card spacious">
      <label className="field">
        <span>{t('settings.quitMessage')}</span>
        <input
          type="text"
          maxLength={80}
          value={message}
          onChange={({ target }) => {
            setMessage(target.value);
            setTouched(true);
          }}
          onBlur={() => {
            setTouched(false);
            run(request('connection:set-quit-message', { message }));
          }}
        />
      </label>
    </section>
  );
}
