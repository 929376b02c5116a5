import {
  CircleStop,
  Disc,
  Headphones,
  PictureInPicture2,
  Plug,
  Settings,
  Star,
  Unplug,
  UserRoundPen,
  Volume2,
} from 'lucide-react';
import { type MouseEvent, useEffect, useState } from 'react';
import { Toolbar as AriaToolbar } from 'react-aria-components';
import { disconnect } from '../../actions/connect';
import { askNickname } from '../../actions/people';
import { openDialogWindow } from '../../actions/windows';
import { request } from '../../backend/backend';
import { keepFocusOnClick } from '../../components/keepFocus';
import { Range } from '../../components/Range';
import { useAudioPreferences } from '../../components/voice/useAudioPreferences';
import { useOnFocus } from '../../components/useOnFocus';
import { addFavorite, bookmarks, isAmong, refreshBookmarks } from '../../stores/bookmarks';
import { run } from '../../stores/dialogs';
import { connections } from '../../stores/servers';
import { recording, startRecording, stopRecording } from '../../stores/recording';
import { useStore } from '../../stores/store';
import { popTreeOut, view } from '../../stores/view';
import { percent, t } from '../../texts';

// The toolbar beside the server tabs. If there are tabs, the button for a new connection is at their end and
// not in the toolbar.
export function Toolbar({ hasTabs }: { hasTabs: boolean }) {
  const { active } = useStore(connections);
  const saved = useStore(bookmarks);
  useOnFocus(refreshBookmarks); // another window may have changed the favourites
  const isNew = active !== null && !isAmong(saved, active.address);
  const { showMasterVolume, channelTreePoppedOut } = useStore(view);
  const button = (
    label: string,
    Icon: typeof Plug,
    onClick: (event: MouseEvent) => void,
    disabled = false,
  ) => (
    <button
      className="icon-btn"
      aria-label={label}
      title={label}
      disabled={disabled}
      onMouseDown={keepFocusOnClick}
      onClick={onClick}
    >
      <Icon size={17} />
    </button>
  );
  return (
    <div className="toolbar">
      <AriaToolbar className="toolbar-buttons" aria-label={t('toolbar.label')}>
        {!hasTabs && (
          <button className="kq-btn" onClick={() => run(request('app:open-connect-window'))}>
            <Plug size={15} />
            {t('toolbar.connect')}
          </button>
        )}
        {button(t('toolbar.disconnect'), Unplug, (event) => disconnect(active!.id, event), !active)}
        <span className="toolbar-line" />
        {isNew
          ? button(t('menu.addFavorite'), Star, () => run(addFavorite(active)))
          : button(t('toolbar.favorites'), Star, () => openDialogWindow('favorites'))}
        {button(t('toolbar.nickname'), UserRoundPen, () => askNickname(active!), !active)}
        {button(t('toolbar.sound'), Headphones, () =>
          run(request('app:open-settings-window', { page: 'playback' })),
        )}
        {button(t('toolbar.settings'), Settings, () => run(request('app:open-settings-window', {})))}
        <span className="toolbar-line" />
        <RecordButton />
        <button
          className="icon-btn"
          aria-label={t('menu.treeWindow')}
          title={t('menu.treeWindow')}
          role="checkbox"
          aria-checked={channelTreePoppedOut}
          onMouseDown={keepFocusOnClick}
          onClick={() => popTreeOut(!channelTreePoppedOut)}
        >
          <PictureInPicture2 size={17} />
        </button>
      </AriaToolbar>
      {showMasterVolume && <MasterVolume />}
    </div>
  );
}

function RecordButton() {
  const { active } = useStore(connections);
  const take = useStore(recording);
  const isRecording = take !== null;
  const label = t(isRecording ? 'toolbar.stopRecording' : 'toolbar.record');
  return (
    <button
      className={`icon-btn ${isRecording ? 'recording' : ''}`}
      aria-label={label}
      title={label}
      disabled={!active && !isRecording}
      onMouseDown={keepFocusOnClick}
      onClick={({ detail }) => detail < 2 && run(isRecording ? stopRecording() : startRecording())}
    >
      {isRecording ? <CircleStop size={17} /> : <Disc size={17} />}
      {take && <Elapsed since={take.since} />}
    </button>
  );
}

function Elapsed({ since }: { since: number }) {
  const [now, setNow] = useState(() => performance.now());
  useEffect(() => {
    const clock = setInterval(() => setNow(performance.now()), 1000);
    return () => clearInterval(clock);
  }, []);
  const seconds = Math.max(0, Math.round((now - since) / 1000));
  const digits = (value: number) => String(value).padStart(2, '0');
  return (
    <span className="elapsed" role="timer">
      {digits(Math.floor(seconds / 60))}:{digits(seconds % 60)}
    </span>
  );
}

function MasterVolume() {
  const { preferences, change } = useAudioPreferences();
  if (!preferences) return null;
  const volume = preferences.masterVolume;
  return (
    <label className="master-volume" title={t('toolbar.volume')}>
      <Volume2 size={16} aria-hidden />
      <Range
        min={0}
        max={100}
        value={volume}
        aria-label={t('toolbar.volume')}
        onChange={({ target: { valueAsNumber: masterVolume } }) =>
          change({ masterVolume }, request('voice:set-master-volume', masterVolume))
        }
      />
      <span>{percent(volume)}</span>
    </label>
  );
}
