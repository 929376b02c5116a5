import { Search, Users, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { request } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { Switch } from '../../components/Setting';
import { useWork } from '../../components/useWork';
import { closeDialog, dialogs, openDialog, run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { useService } from '../../stores/services';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { t } from '../../texts';
import type { FoundVideo } from './channels';
import { watchPlayer } from './player';
import { choose, join, leave, letGuestsControl, mayControl, playerOf, together, videoIn } from './together';

// The video that people in the channel watch together: a row that everybody there sees, and the player once
// the user has joined.
export function TogetherPart({ server }: { server: Server }) {
  const now = useStore(together).find((each) => each.server === server);
  const hasVideos = useService('videos');
  if (!now) return null;
  const { leader, video, hasJoined, guestsMay } = now;
  const leads = leader ? t('together.leads', { name: leader.name }) : t('together.youLead');
  const isOnlyShown = leader && hasJoined && !guestsMay;
  const text = isOnlyShown ? `${leads} · ${t('together.onlyLeader', { name: leader.name })}` : leads;
  return (
    <section className={hasJoined ? 'stage open' : 'stage'} aria-label={t('together.title')}>
      {hasJoined && <Player key={video} server={server} video={video} />}
      <ul>
        <li className="together-line">
          <Users size={15} aria-hidden />
          <span role="status" className={leader ? undefined : 'whole'} title={text}>
            {text}
          </span>
          {!hasJoined && hasVideos && (
            <button className="kq-btn" onClick={() => run(join(server))}>
              {t('together.join')}
            </button>
          )}
          {hasJoined && mayControl(now) && (
            <button className="kq-btn" onClick={() => askForVideo(server)}>
              {t('together.other')}
            </button>
          )}
          {!leader && (
            <Switch
              title={t('together.guestsMay')}
              isOn={guestsMay}
              onChange={(on) => letGuestsControl(server, on)}
            />
          )}
          {hasJoined && (
            <button
              className="icon-btn"
              title={t(leader ? 'media.leave' : 'together.end')}
              aria-label={t(leader ? 'media.leave' : 'together.end')}
              onClick={() => leave(server)}
            >
              <X size={15} />
            </button>
          )}
        </li>
      </ul>
    </section>
  );
}

function Player({ server, video }: { server: Server; video: string }) {
  const frame = useRef<HTMLIFrameElement>(null);
  const hasOwnSpeakers = useStore(voice, (now) => (now?.outputDeviceId || 'default') !== 'default');
  useEffect(() => watchPlayer(server, frame.current!), [server]);
  return (
    <>
      <iframe
        ref={frame}
        className="together-player"
        src={playerOf(video)}
        aria-label={t('together.title')}
        allow="autoplay; encrypted-media; fullscreen"
        // The sandbox prevents the player from replacing our page. Links in the player open in the user's web
        // browser.
        sandbox="allow-scripts allow-same-origin allow-forms allow-presentation allow-popups"
      />
      {hasOwnSpeakers && <p className="hint">{t('together.usualSpeakers')}</p>}
    </>
  );
}

export function askForVideo(server: Server): void {
  const content = <PickVideo server={server} done={() => closeThis()} />;
  const closeThis = () => {
    const dialog = dialogs.get().find((each) => each.content === content);
    if (dialog) closeDialog(dialog);
  };
  openDialog({ title: t('together.title'), content, buttons: [{ label: t('common.cancel') }] });
}

function PickVideo({ server, done }: { server: Server; done: () => void }) {
  const [words, setWords] = useState('');
  const [found, setFound] = useState<FoundVideo[] | null>(null);
  const { busy, error, work } = useWork();
  const begin = async (video: string) => {
    if (await work(() => choose(server, video))) done();
  };
  // If the user enters the address of a video, it starts without a search.
  const search = () => {
    const video = words.includes('/') ? videoIn(words) : '';
    if (video) return begin(video);
    return work(async () => setFound(await request('media:watch-together-search', { query: words })));
  };
  return (
    <div className="pick-video">
      <div className="pick-video-search">
        <input
          type="search"
          autoFocus
          aria-label={t('together.search')}
          placeholder={t('together.search')}
          value={words}
          onChange={({ target }) => setWords(target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            event.preventDefault(); // otherwise Enter would also close the dialog
            void search();
          }}
        />
        <button
          type="button"
          className="kq-btn"
          disabled={busy || !words.trim()}
          aria-label={t('table.search')}
          onClick={() => void search()}
        >
          <Search size={15} />
        </button>
      </div>
      <Failure text={error} />
      {found?.length === 0 && <p className="hint">{t('together.nothing')}</p>}
      <ul aria-busy={busy}>
        {found?.map(({ videoId, title, channel, duration, views, published }) => (
          <li key={videoId}>
            <button type="button" disabled={busy} onClick={() => void begin(videoId)}>
              <strong>{title}</strong>
              <span>{[channel, duration, views, published].filter(Boolean).join(' · ')}</span>
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}
