import { Star } from 'lucide-react';
import { useState } from 'react';
import { tryToConnect, connectFavorite } from '../../actions/connect';
import { request } from '../../backend/backend';
import type { Bookmark } from '../../backend/bookmarks';
import { ConnectForm } from '../../components/connect/ConnectForm';
import { useOnFocus } from '../../components/useOnFocus';
import { DeviceSelect, LevelMeter, thresholdOf } from '../../components/voice/MicrophoneTest';
import { useAudioPreferences } from '../../components/voice/useAudioPreferences';
import { FirstShareCard } from '../../features/activity/ShareCard';
import { bookmarks, refreshBookmarks } from '../../stores/bookmarks';
import { run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { settings } from '../../stores/settings';
import { useService } from '../../stores/services';
import { useStore } from '../../stores/store';
import { t } from '../../texts';

// The form for connecting, which the main window shows when there is no server. At the first start, users can
// also test their microphone here. `tab` is the tab of a failed connection; the next attempt uses the same
// tab.
export function Welcome({ tab }: { tab: Server | null }) {
  const saved = useStore(bookmarks);
  const [isFirst] = useState(!settings.get().firstStartDone);
  const hasList = useService('serverList');
  // Another window may have changed the favourites, so they are loaded again when this window gets the focus.
  useOnFocus(refreshBookmarks);
  const { preferences } = useAudioPreferences();
  return (
    <div className="welcome">
      <div className={isFirst ? 'welcome-column first' : 'welcome-column'}>
        <h1>{t(isFirst ? 'welcome.firstTitle' : 'welcome.title')}</h1>
        {isFirst && (
          <section className="kq-card">
            <h2>{t('welcome.microphone')}</h2>
            <div className="welcome-microphone">
              <DeviceSelect direction="input" />
              <LevelMeter
                threshold={thresholdOf(preferences)}
                volume={preferences?.microphoneVolume}
                toVolume={
                  <button
                    className="link-btn"
                    onClick={() => run(request('app:open-settings-window', { page: 'microphone' }))}
                  >
                    {t('microphone.volume')}
                  </button>
                }
              />
            </div>
            <Surroundings />
          </section>
        )}
        {isFirst && <FirstShareCard />}
        <section className="kq-card welcome-connect">
          <div className="welcome-where">
            <h2>{t('welcome.connect')}</h2>
            {hasList && (
              <button className="link-btn" onClick={() => run(request('app:open-server-list-window'))}>
                {t('welcome.serverList')}
              </button>
            )}
          </div>
          <ConnectForm tab={tab} connect={(payload) => tryToConnect({ ...payload, newTab: !tab })} />
        </section>
        {saved.length > 0 && (
          <section className="kq-card">
            <h2>{t('welcome.favorites')}</h2>
            <div className="welcome-favorites">
              {saved.map((bookmark) => (
                <FavoriteButton key={bookmark.id} bookmark={bookmark} />
              ))}
            </div>
          </section>
        )}
      </div>
    </div>
  );
}

// Settings for noisy rooms: noise suppression and echo cancellation. They are off by default, because they
// also change the user's voice a little.
function Surroundings() {
  const { preferences, change } = useAudioPreferences();
  if (!preferences) return null;
  const { noiseSuppressionStrength, echoCancellation } = preferences;
  const setNoise = (strength: number) =>
    change({ noiseSuppressionStrength: strength }, request('voice:set-noise-suppression-strength', strength));
  return (
    <div className="welcome-surroundings">
      <label className="check" title={t('welcome.noisyHint')}>
        <input
          type="checkbox"
          checked={noiseSuppressionStrength > 0}
          onChange={(event) => setNoise(event.target.checked ? 70 : 0)}
        />
        {t('welcome.noisy')}
      </label>
      <label className="check" title={t('welcome.speakersHint')}>
        <input
          type="checkbox"
          checked={echoCancellation}
          onChange={({ target: { checked } }) =>
            change({ echoCancellation: checked }, request('voice:set-echo-cancellation', checked))
          }
        />
        {t('welcome.speakers')}
      </label>
    </div>
  );
}

function FavoriteButton({ bookmark }: { bookmark: Bookmark }) {
  return (
    <button
      className="kq-btn"
      title={bookmark.address}
      // Ignores the second click of a double click. It could open a second tab for the same server, because
      // the tab of the first click may not exist yet.
      onClick={({ detail }) => detail < 2 && run(connectFavorite(bookmark))}
    >
      <Star size={14} />
      <span dir="auto">{bookmark.label}</span>
    </button>
  );
}
