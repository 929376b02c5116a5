import './media.css';
import { Camera, ExternalLink, Maximize, MonitorUp, Volume2, X } from 'lucide-react';
import { type RefObject, useEffect, useId, useRef, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { passOnKeys } from '../../actions/hotkeys';
import { keepToTalking } from '../../actions/talkKeys';
import { VolumeSlider } from '../../components/voice/VolumeSlider';
import { isClient, useNode } from '../../stores/channelTree';
import { run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { percent, t } from '../../texts';
import type { Broadcast } from './channels';
import { StreamView } from './StreamView';
import { leave, setPoppedOut, setVolume, watch, type Watched, watched } from './watched';

const keyOf = ({ broadcastId, type }: Broadcast) => `${type} ${broadcastId}`;
// Identifies a stream by the person who shares it, and by its type: camera or screen. Unlike the key from
// `keyOf`, this key stays the same if the person stops sharing and starts again.
const sourceOf = ({ clientId, type }: Broadcast) => `${type} ${clientId}`;

// What others in the channel share: a row for each stream, and the pictures of the streams that the user
// watches, one of them large.
export function Stage({ server, broadcasts }: { server: Server; broadcasts: Broadcast[] }) {
  const open = useStore(watched).filter((each) => each.server === server);
  const [chosen, setChosen] = useState('');
  const own = useStore(server.tree.self, (self) => self?.id);
  const others = broadcasts.filter(({ clientId }) => `u-${clientId}` !== own);
  if (others.length === 0) return null;
  const here = open.filter(({ isPoppedOut }) => !isPoppedOut);
  const large = here.find(({ broadcast }) => sourceOf(broadcast) === chosen) ?? here[0];
  // If there is only one stream, the list is hidden to leave more space for the chat. The channel tree
  // already shows who is sharing.
  const isAlone = !!large && others.every((each) => keyOf(each) === keyOf(large.broadcast));

  return (
    <section className={large ? 'stage open' : 'stage'} aria-label={t('media.stage')}>
      {large && <Large key={keyOf(large.broadcast)} watched={large} isAlone={isAlone} />}
      {!isAlone && (
        <ul>
          {others.map((broadcast) => {
            const one = open.find((each) => keyOf(each.broadcast) === keyOf(broadcast));
            const enlarge = () => {
              setChosen(sourceOf(broadcast));
              if (one?.picture) setPoppedOut(one.picture, false);
            };
            return (
              <BroadcastRow
                key={keyOf(broadcast)}
                {...{ server, broadcast, one, enlarge }}
                isLarge={one === large}
                isOnlyOne={open.length < 2}
              />
            );
          })}
        </ul>
      )}
    </section>
  );
}

// Returns the name of the person who shares a stream: the current name from the channel tree. If the person
// is not in the tree, this is the name that the server has sent with the stream.
function useNameOf(server: Server, { clientId, nickname = '' }: Broadcast): string {
  const node = useNode(server.tree, `u-${clientId}`);
  return node && isClient(node) ? node.meta.nickname : nickname;
}

interface BroadcastRowProps {
  server: Server;
  broadcast: Broadcast;
  one: Watched | undefined; // undefined = the user is not watching this stream
  isLarge: boolean;
  isOnlyOne: boolean; // the user is not watching any other stream
  enlarge: () => void;
}

function BroadcastRow({ server, broadcast, one, isLarge, isOnlyOne, enlarge }: BroadcastRowProps) {
  const name = useNameOf(server, broadcast);
  const Icon = broadcast.type === 1 ? MonitorUp : Camera;
  const about = useId();
  const text = t(broadcast.type === 1 ? 'media.showsScreen' : 'media.showsCamera', { name });
  return (
    <li>
      {one?.picture && !isLarge && (
        <button className="stage-small" title={text} onClick={enlarge}>
          <StreamView stream={one.picture} label={text} />
        </button>
      )}
      {/* The stream that is shown large has an empty box in its row, where other streams have a small
          picture. Otherwise the buttons would move when the user enlarges a stream, and the next click might
          stop another one. */}
      {one?.picture && isLarge && !isOnlyOne && <div className="stage-small" />}
      <Icon size={15} aria-hidden />
      <span id={about} title={text}>
        {text}
      </span>
      {one ? (
        <Leave {...{ server, broadcast, about }} />
      ) : (
        <button
          className="kq-btn"
          aria-describedby={about}
          data-same={keyOf(broadcast)}
          onClick={() => {
            enlarge();
            run(watch(server, broadcast));
          }}
        >
          {t('media.watch')}
        </button>
      )}
    </li>
  );
}

function Leave({ server, broadcast, about }: { server: Server; broadcast: Broadcast; about: string }) {
  return (
    <button
      className="icon-btn"
      title={t('media.leave')}
      aria-label={t('media.leave')}
      aria-describedby={about}
      data-same={keyOf(broadcast)}
      onClick={() => run(leave(server, broadcast))}
    >
      <X size={16} />
    </button>
  );
}

function Large({ watched: one, isAlone }: { watched: Watched; isAlone: boolean }) {
  const { server, broadcast, picture } = one;
  const frame = useRef<HTMLElement>(null);
  const [isSeen, setSeen] = useState(false);
  // True if the first click of a double click was on this picture. Only then the double click starts full
  // screen. After a double click on the button "Watch", the picture may appear before the second click, which
  // must not start full screen.
  const isPressed = useRef(false);
  const wake = useRestingControls(frame);
  const name = useNameOf(server, broadcast);
  const label = t('media.pictureOf', { name });
  const about = useId();
  return (
    <figure
      ref={frame}
      className="stage-large"
      onMouseMove={wake}
      onKeyDown={wake}
      onFocus={wake}
      onMouseDown={({ detail }) => {
        if (detail === 1) isPressed.current = true;
      }}
      onDoubleClick={() => isPressed.current && void toggleFullScreen(frame.current!)}
    >
      {picture && <StreamView stream={picture} label={label} arrived={() => setSeen(true)} />}
      {!isSeen && (
        <p className="hint" role="status">
          {t('media.coming')}
        </p>
      )}
      {(picture || isAlone) && (
        <figcaption onDoubleClick={(event) => event.stopPropagation()}>
          {picture && (
            <>
              <Volume watched={one} />
              <button
                className="icon-btn"
                title={t('media.ownWindow')}
                aria-label={t('media.ownWindow')}
                onClick={() => openInWindow(picture, label)}
              >
                <ExternalLink size={16} />
              </button>
              <FullScreen frame={frame} />
            </>
          )}
          {isAlone && (
            <>
              <Leave {...{ server, broadcast, about }} />
              <span id={about} hidden>
                {label}
              </span>
            </>
          )}
        </figcaption>
      )}
    </figure>
  );
}

function FullScreen({ frame }: { frame: RefObject<HTMLElement | null> }) {
  return (
    <button
      className="icon-btn"
      title={t('media.fullScreen')}
      aria-label={t('media.fullScreen')}
      onClick={({ detail }) => detail < 2 && void toggleFullScreen(frame.current!)}
    >
      <Maximize size={16} />
    </button>
  );
}

function Volume({ watched: one }: { watched: Watched }) {
  if (one.volume === null) return null;
  return (
    <>
      <Volume2 size={16} aria-hidden />
      <VolumeSlider
        volume={one.volume}
        title={`${t('context.volume')}: ${percent(one.volume)}`}
        onChange={(chosen) => setVolume(one, chosen)}
      />
    </>
  );
}

// The controls lie over the picture, and disappear when the mouse has rested for 3 s. While the keyboard
// focus is on them they stay, unless the picture fills the screen.
function useRestingControls(frame: RefObject<HTMLElement | null>): () => void {
  const timer = useRef(0);
  const wake = () => {
    frame.current!.classList.remove('resting');
    clearTimeout(timer.current);
    timer.current = window.setTimeout(() => {
      const isAtKeys = frame.current?.querySelector(':focus-visible:not(:fullscreen *)');
      if (isAtKeys) wake();
      else frame.current?.classList.add('resting');
    }, 3000);
  };
  useEffect(() => {
    wake();
    return () => clearTimeout(timer.current);
  }, []);
  return wake;
}

const toggleFullScreen = (frame: HTMLElement) =>
  frame.matches(':fullscreen') ? frame.ownerDocument.exitFullscreen() : frame.requestFullscreen();

// Shows a stream in its own window. The window closes when the stream ends, or when the user moves the
// picture back to the main window.
function openInWindow(picture: MediaStream, title: string): void {
  const child = window.open(window.kq.popouts, '', 'width=960,height=640');
  if (!child) return;
  let root: Root | undefined;
  child.addEventListener('load', () => {
    const { body, head } = child.document;
    child.document.title = title;
    const rules = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules]);
    head.appendChild(document.createElement('style')).textContent = rules
      .map((rule) => rule.cssText)
      .join('\n');
    root = createRoot(body);
    root.render(<PoppedOut picture={picture} title={title} />);
    child.addEventListener('pagehide', close);
    child.addEventListener('keydown', ({ key }) => key === 'Escape' && close());
    passOnKeys(child);
    keepToTalking(child);
  });
  const close = () => {
    stop();
    removeEventListener('pagehide', close);
    root?.unmount();
    child.close();
    setPoppedOut(picture, false);
  };
  setPoppedOut(picture, true);
  const stop = watched.subscribe(() => {
    if (child.closed || !watched.get().some((each) => each.picture === picture && each.isPoppedOut)) close();
  });
  addEventListener('pagehide', close); // the separate window needs this page, so both close together
}

function PoppedOut({ picture, title }: { picture: MediaStream; title: string }) {
  const one = useStore(watched).find((each) => each.picture === picture);
  const frame = useRef<HTMLElement>(null);
  const wake = useRestingControls(frame);
  return (
    <figure
      ref={frame}
      className="stage-large popped-out"
      onMouseMove={wake}
      onKeyDown={wake}
      onDoubleClick={() => void toggleFullScreen(frame.current!)}
    >
      <StreamView stream={picture} label={title} />
      <figcaption onDoubleClick={(event) => event.stopPropagation()}>
        {one && <Volume watched={one} />}
        <FullScreen frame={frame} />
      </figcaption>
    </figure>
  );
}
