import { Star } from 'lucide-react';
import { useState } from 'react';
import { connect } from '../../actions/connect';
import type { Bookmark } from '../../backend/bookmarks';
import { ConnectForm } from '../../components/connect/ConnectForm';
import { useOnFocus } from '../../components/useOnFocus';
import { DeviceSelect, LevelMeter } from '../../components/voice/MicrophoneTest';
import { bookmarks, refreshBookmarks } from '../../stores/bookmarks';
import { run } from '../../stores/dialogs';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';

// Without a server there is one thing to do: get onto one. Whoever is here for the first time also hears his
// microphone before others do.
export function Welcome() {
  const saved = useStore(bookmarks);
  const [isFirst] = useState(!settings.get().firstStartDone);
  // Favourites are changed in another window.
  useOnFocus(refreshBookmarks);
  return (
    <div className="welcome">
      <div className="welcome-column">
        <h1>{t(isFirst ? 'welcome.firstTitle' : 'welcome.title')}</h1>
        {isFirst && (
          <section className="kq-card">
            <h2>{t('welcome.microphone')}</h2>
            <div className="welcome-microphone">
              <DeviceSelect direction="input" />
              <LevelMeter />
            </div>
          </section>
        )}
        <section className="kq-card">
          <h2>{t('welcome.connect')}</h2>
          <ConnectForm connect={connect} />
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

function FavoriteButton({ bookmark }: { bookmark: Bookmark }) {
  return (
    <button className="kq-btn" title={bookmark.address} onClick={() => run(connect(bookmark))}>
      <Star size={14} />
      <span>{bookmark.label}</span>
    </button>
  );
}
