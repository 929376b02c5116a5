import './bots.css';
import {
  Eye,
  FilePlus,
  Music,
  Pause,
  Play,
  Plus,
  Settings,
  SkipBack,
  SkipForward,
  Square,
  Volume2,
  X,
} from 'lucide-react';
import { useVirtualizer } from '@tanstack/react-virtual';
import { type KeyboardEvent, memo, useEffect, useMemo, useRef, useState } from 'react';
import { request } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { keepFocusOnClick } from '../../components/keepFocus';
import { LocalVolume } from '../../components/voice/LocalVolume';
import { webAddress } from '../../components/markup/markup';
import { OutsidePicture } from '../../components/OutsidePicture';
import { Range } from '../../components/Range';
import { askForPreview, useWebConsent } from '../../components/webConsent';
import { useNode } from '../../stores/channelTree';
import { openDialog, run } from '../../stores/dialogs';
import { useStore } from '../../stores/store';
import { percent, t, type TextKey } from '../../texts';
import { type May, useMay } from '../../stores/rights';
import type { Slots } from '../feature';
import { openManager, openSongFiles, openSongForm, rights } from './bots';
import type { BotState, Song } from './channels';
import { clock, isPlaying, Player } from './player';
import { type MayWith, useMayWith } from './useMayWith';

// Shows what a music bot plays, with all buttons to control it.
export function MusicBotPanel({ server, client }: Slots['bot']) {
  // The client number is not enough to identify a bot, because another client may get the same number later.
  const player = useMemo(() => new Player(server, client), [server, client.id, client.meta.uid]);
  useEffect(player.follow, [player]);
  const bot = useStore(player.bot);
  const failure = useStore(player.failure);
  const may = useMay(server.id);
  const mayWith = useMayWith(server, bot?.playlistId);
  const place = useNode(server.tree, client.parentId)?.name;
  return (
    <div className="music-bot-panel">
      <div className="bot-head">
        <div>
          <h2 dir="auto">{client.meta.nickname}</h2>
          <p className="hint" dir="auto">
            {place}
          </p>
        </div>
        <button
          className="icon-btn"
          aria-label={t('bot.manage')}
          title={t('bot.manage')}
          onClick={() => openManager(server, client)}
        >
          <Settings size={16} />
        </button>
      </div>
      <Failure text={failure} />
      {bot === undefined && !failure && <p className="hint">{t('form.loading')}</p>}
      {bot === null && <p className="hint">{t('bot.gone')}</p>}
      {bot && (
        <>
          <Deck player={player} bot={bot} may={may} />
          <Playlist
            hasNone={bot.playlistId < 1}
            player={player}
            songs={bot.playlist}
            current={bot.currentTrackId}
            mayPlay={may(rights.play)}
            mayWith={mayWith}
          />
        </>
      )}
    </div>
  );
}

const states = ['sleeping', 'loading', 'playing', 'paused', 'stopped'];
const stateText = ({ playerState }: BotState): string =>
  t(`bot.state.${states[playerState] ?? 'unknown'}` as TextKey);

// The picture of a song. Its address was chosen by the person who added the song, so the user has to agree
// before it is loaded.
function Cover({ url, connectionId }: { url: string | null | undefined; connectionId: string }) {
  const address = webAddress(url ?? '') ?? '';
  const isWanted = useWebConsent(address);
  const icon = <Music size={22} aria-hidden />;
  if (!address) return icon;
  if (isWanted)
    return (
      <OutsidePicture url={address} alt="" connectionId={connectionId}>
        {icon}
      </OutsidePicture>
    );
  const title = t('linkPreview.picture', { host: new URL(address).host });
  return (
    <button className="icon-btn" title={title} aria-label={title} onClick={() => askForPreview(address)}>
      <Eye size={22} aria-hidden />
    </button>
  );
}

interface DeckProps {
  player: Player;
  bot: BotState;
  may: May;
}

function Deck({ player, bot, may }: DeckProps) {
  const isOn = isPlaying(bot) || bot.playerState === 1;
  const isEmpty = bot.playlist.length === 0 && !bot.currentTrack;
  const song = bot.playlist.find(({ id }) => id === bot.currentTrackId);
  const mayPlay = may(rights.play);
  const act = (action: 'stop' | 'play' | 'pause' | 'next' | 'previous') => () =>
    run(player.order((of) => request('bot:player-action', { ...of, action })));
  const buttons = [
    { label: t('bot.previous'), Icon: SkipBack, act: act('previous') },
    isOn
      ? { label: t('bot.pause'), Icon: Pause, act: act('pause'), isMain: true }
      : { label: t('bot.play'), Icon: Play, act: act('play'), isMain: true },
    { label: t('bot.stop'), Icon: Square, act: act('stop'), isOff: bot.playerState === 4 },
    { label: t('bot.next'), Icon: SkipForward, act: act('next') },
  ];
  return (
    <section className="player-deck" aria-label={t('bot.player')}>
      <div className="now-playing">
        <div className="cover">
          <Cover url={bot.thumbnailUrl} connectionId={player.server.id} />
        </div>
        <div>
          <p className="track" dir="auto" title={bot.currentTrack}>
            {bot.currentTrack || t('bot.nothing')}
          </p>
          {song?.description && song.description !== bot.currentTrack && (
            <p className="hint track" dir="auto" title={song.description}>
              {song.description}
            </p>
          )}
          <p className="hint" role="status">
            {stateText(bot)}
          </p>
        </div>
      </div>
      {bot.currentTrack && (
        <Position player={player} bot={bot} isOff={!mayPlay || !bot.seekable || bot.maxIndex < 1} />
      )}
      {mayPlay && (
        <div className="player-buttons">
          {buttons.map(({ label, Icon, act: press, isMain, isOff }) => (
            <button
              key={isMain ? 'main' : label}
              className={isMain ? 'icon-btn main' : 'icon-btn'}
              aria-label={label}
              title={label}
              disabled={isEmpty || isOff}
              onMouseDown={keepFocusOnClick}
              // Play and pause ignore the second half of a double click, because it would undo the first. The
              // other buttons accept fast clicks, so that the user can skip several songs.
              onClick={({ detail }) => (!isMain || detail < 2) && press()}
            >
              <Icon size={isMain ? 20 : 16} />
            </button>
          ))}
        </div>
      )}
      <p className="hint">{t('bot.forAll')}</p>
      <Volume player={player} volume={bot.volume} isOff={!may(rights.change)} />
      {player.client.meta.uid && (
        <>
          <p className="hint">{t('bot.forMe')}</p>
          <LocalVolume uid={player.client.meta.uid} />
        </>
      )}
    </section>
  );
}

// Holds the value of a slider while the user drags it. The value is only sent when the user releases the
// slider, and updates from the server do not move it until then.
function useChosen(apply: (value: number) => void) {
  const [chosen, setChosen] = useState<number | null>(null);
  const end = () => {
    if (chosen === null) return;
    setChosen(null);
    apply(chosen);
  };
  return {
    chosen,
    handlers: {
      onChange: ({ target }: { target: HTMLInputElement }) => setChosen(target.valueAsNumber),
      onPointerUp: end,
      onKeyUp: end,
      onBlur: end,
    },
  };
}

function Position({ player, bot, isOff }: { player: Player; bot: BotState; isOff: boolean }) {
  useRenderEachSecond(player, isPlaying(bot));
  const { chosen, handlers } = useChosen((position) =>
    run(player.order((of) => request('bot:seek', { ...of, position }), { replayIndex: position })),
  );
  const position = chosen ?? player.position();
  const text = bot.maxIndex > 0 ? `${clock(position)} / ${clock(bot.maxIndex)}` : clock(position);
  return (
    <div className="player-position">
      <Range
        min={0}
        max={Math.max(1, bot.maxIndex)}
        step={1000}
        value={bot.maxIndex > 0 ? position : 0}
        disabled={isOff}
        aria-label={t('bot.position')}
        aria-valuetext={text}
        {...handlers}
      />
      <span className="hint">
        <span>{clock(position)}</span>
        <span>{bot.maxIndex > 0 && clock(bot.maxIndex)}</span>
      </span>
    </div>
  );
}

// Renders the component again after each second of the song, as long as the window is visible. It does not do
// so more often, because rendering is expensive, and in a second the progress bar only moves by a pixel or
// two.
function useRenderEachSecond(player: Player, isRunning: boolean): void {
  const [, draw] = useState(0);
  useEffect(() => {
    if (!isRunning) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tick = () => {
      clearTimeout(timer);
      if (document.hidden) return;
      draw((times) => times + 1);
      timer = setTimeout(tick, 1010 - (player.position() % 1000));
    };
    tick();
    document.addEventListener('visibilitychange', tick);
    return () => {
      clearTimeout(timer);
      document.removeEventListener('visibilitychange', tick);
    };
  }, [player, isRunning]);
}

function Volume({ player, volume, isOff }: { player: Player; volume: number; isOff: boolean }) {
  const { chosen, handlers } = useChosen((now) =>
    run(player.order((of) => request('bot:set-volume', { ...of, volume: now }), { volume: now })),
  );
  return (
    <label className="local-volume for-all" title={t('bot.volume')}>
      <Volume2 size={16} aria-hidden />
      <Range
        min={0}
        max={200}
        step={5}
        value={chosen ?? volume}
        disabled={isOff}
        aria-label={t('bot.volume')}
        {...handlers}
      />
      <output>{percent(chosen ?? volume)}</output>
    </label>
  );
}

interface PlaylistProps {
  player: Player;
  songs: Song[];
  hasNone: boolean; // true = the bot has no playlist, not just an empty one
  current: number | undefined;
  mayPlay: boolean;
  mayWith: MayWith;
}

const nameOf = ({ title, url }: Song): string => title || url;
const songHeight = 30;

const Playlist = memo(function Playlist({
  player,
  songs,
  hasNone,
  current,
  mayPlay,
  mayWith,
}: PlaylistProps) {
  const { server, client } = player;
  const list = useRef<HTMLOListElement>(null);
  // Only the visible part of a long list is rendered.
  const virtualizer = useVirtualizer({
    count: songs.length,
    getScrollElement: () => list.current?.closest('.info-panel-shell') ?? null,
    estimateSize: () => songHeight,
    scrollMargin: list.current?.offsetTop ?? 0,
    overscan: 20,
  });
  const inSight = virtualizer.getVirtualItems();
  const first = inSight[0]?.index ?? 0;
  // The Tab key reaches only one song. The arrow keys move to the others.
  const [at, setAt] = useState<{ id: number; index: number }>();
  const drawn = songs.slice(first, first + inSight.length);
  // If the song with the focus was removed, the Tab key reaches the song that takes its place.
  const next = at && songs[Math.min(at.index, songs.length - 1)]?.id;
  const stop = [at?.id, next, current].find((id) => drawn.some((song) => song.id === id)) ?? drawn[0]?.id;
  const onKeyDown = (event: KeyboardEvent) => {
    const row = (event.target as Element).closest('li');
    const neighbour = { ArrowDown: row?.nextElementSibling, ArrowUp: row?.previousElementSibling }[event.key];
    const song = songs.find(({ id }) => id === stop);
    if (neighbour) neighbour.querySelector<HTMLElement>('button:enabled')?.focus();
    else if (event.key === 'Delete' && song && mayWith('song_remove')) askRemoval(song);
    else return;
    event.preventDefault();
  };
  const askRemoval = (song: Song) =>
    openDialog({
      title: t('bot.removeSongTitle', { name: nameOf(song) }),
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('bot.removeSong'),
          kind: 'danger',
          run: () => player.order((of) => request('bot:remove-song', { ...of, trackId: song.id })),
        },
      ],
    });
  return (
    <section className="music-playlist" aria-label={t('bot.playlist')}>
      <div className="playlist-head">
        <h3>{t('bot.playlist')}</h3>
        {!hasNone && mayWith('song_add') && (
          <>
            <button
              className="icon-btn"
              aria-label={t('bot.addSong')}
              title={t('bot.addSong')}
              onClick={() => openSongForm(server, client)}
            >
              <Plus size={16} />
            </button>
            <button
              className="icon-btn"
              aria-label={t('bot.addFile')}
              title={t('bot.addFile')}
              onClick={() => openSongFiles(server, client)}
            >
              <FilePlus size={16} />
            </button>
          </>
        )}
      </div>
      {songs.length === 0 && <p className="hint">{t(hasNone ? 'bot.noPlaylist' : 'bot.noSongs')}</p>}
      <ol
        ref={list}
        style={{ height: songs.length * songHeight, paddingTop: first * songHeight }}
        onKeyDown={onKeyDown}
        // If the user is writing a message, a click on a song leaves the focus in the message. Otherwise the
        // song gets the focus, so that the arrow keys and Delete work.
        onMouseDown={(event) => document.activeElement?.matches('textarea') && keepFocusOnClick(event)}
      >
        {drawn.map((song, index) => (
          <li
            key={first + index} // the row keeps the focus when its song is removed
            className={song.id === current ? 'music-playlist-item active' : 'music-playlist-item'}
            onFocus={() => setAt({ id: song.id, index: first + index })}
          >
            <button
              className="song"
              aria-current={song.id === current}
              tabIndex={song.id === stop ? 0 : -1}
              title={nameOf(song)}
              disabled={!mayPlay}
              onClick={() =>
                run(player.order((of) => request('bot:select-track', { ...of, trackId: song.id })))
              }
            >
              <bdi>{nameOf(song)}</bdi>
              {song.duration > 0 && <span className="hint">{clock(song.duration)}</span>}
            </button>
            {mayWith('song_remove') && (
              <button
                className="icon-btn small"
                aria-label={t('bot.removeNamed', { name: nameOf(song) })}
                title={t('bot.removeSong')}
                tabIndex={song.id === stop ? 0 : -1}
                onClick={() => askRemoval(song)}
              >
                <X size={14} />
              </button>
            )}
          </li>
        ))}
      </ol>
    </section>
  );
});
