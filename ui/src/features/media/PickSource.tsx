import { Camera, Monitor, Users } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { Failure } from '../../components/Failure';
import { Switch } from '../../components/Setting';
import { useCalmRows } from '../../components/useCalmRows';
import { timeToRead, useCanBeRead } from '../../components/useCanBeRead';
import { useOnFocus } from '../../components/useOnFocus';
import { useWork } from '../../components/useWork';
import { closeDialog, dialogs, openDialog, run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { useService } from '../../stores/services';
import { changeSettings, settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { holdScreens, showsScreen } from './capture';
import type { Source } from './channels';
import { Picture } from './Picture';
import { cameraSize, shareCamera, shares, shareScreen, stopSound } from './shares';
import { together } from './together';
import { askForVideo } from './WatchTogether';

// Opens a dialog with the user's screens and windows. A click on one of them starts to share it.
export function askWhatToShow(server: Server): void {
  const content = <PickSource server={server} done={() => closeThis()} />;
  const closeThis = () => {
    const dialog = dialogs.get().find((each) => each.content === content);
    if (dialog) closeDialog(dialog);
  };
  openDialog({
    title: t('media.show'),
    isSecurityQuestion: true,
    content,
    buttons: [{ label: t('common.cancel') }],
  });
}

// Keeps the sources that the dialog already shows in their places: a click shares one at once, so none may
// move away under the pointer.
const inPlace = (known: Source[], now: Source[]): Source[] => {
  const kept = known.flatMap(({ id }) => now.find((each) => each.id === id) ?? []);
  return [...kept, ...now.filter((each) => !kept.includes(each))];
};

const heights = [720, 1080, 1440, 2160];
const rates = [10, 30, 60];

// Returns an `AbortSignal` that fires when the dialog closes: a share that is still starting is no longer
// wanted then.
function useClosed(): () => AbortSignal {
  const closing = useRef(new AbortController());
  useEffect(() => {
    const own = (closing.current = new AbortController());
    return () => own.abort();
  }, []);
  return () => closing.current.signal;
}

// Returns a function that throws if somebody has moved the user to another channel since the dialog opened:
// the user's choice was meant for the people in the old channel.
function useSamePlace({ tree }: Server): () => void {
  const place = () => tree.self.get()?.parentId;
  const known = useRef(place());
  return () => {
    const [before, now] = [known.current, place()];
    if (!now || now === before) return;
    if (!before) return void (known.current = now);
    // The first click only shows the name of the new channel. Once the user has had time to read it, a click
    // is meant for the people there. The second half of a double click comes too early.
    setTimeout(() => (known.current = now), timeToRead);
    throw new Error(t('channel.nowIn', { name: tree.get(now)?.name ?? '' }));
  };
}

function PickSource({ server, done }: { server: Server; done: () => void }) {
  const [sources, setSources] = useState<Source[] | null>(null);
  const [may, setMay] = useState({ screen: true, camera: true });
  const [hasPreview, setHasPreview] = useState(false); // a camera preview is open and hides all other choices
  // A video that people here watch together has its own row above the chat, so the dialog does not offer to
  // start one.
  const isWatching = useStore(together).some((each) => each.server === server);
  const hasVideos = useService('videos');
  const { shareHeight, shareRate, shareSound, shareKeeps } = useStore(settings);
  const { busy, error, work } = useWork();
  // The choices are disabled until the user has had time to read them. A theme can place the button that
  // opens this dialog under any click, and the next click would share something.
  const canBeRead = useCanBeRead(true, !!sources);

  // Lists the names at once and the thumbnails when they are ready. Runs again when the window gets the
  // focus, since the user may have opened what they want to share in the meantime.
  const list = async () => {
    const names = await request('media:list-sources', { thumbnails: false });
    setSources((known) => known ?? names);
    const found = await request('media:list-sources', { thumbnails: true });
    setSources((known) => known && inPlace(known, found));
  };
  useOnFocus(() => run(list()));
  const { rows, onPointerMove } = useCalmRows(sources, String(!sources));
  // The viewers of a shared screen must not see thumbnails of all the user's windows: the shared picture
  // stands still while the dialog shows them.
  const showsWindows = !!sources?.some(({ kind }) => kind === 'window');
  useLayoutEffect(() => (showsWindows ? holdScreens() : undefined), [showsWindows]);
  // The list disappears when this window loses the focus: otherwise the viewers would see a still picture for
  // as long as the user works in another window. The list is loaded again when the user is back. The shared
  // picture goes on after two animation frames, when the window has been painted without the list. A
  // minimised window has no animation frames and shows the old list again when it returns, so the picture
  // waits until then.
  useEffect(() => {
    const hide = () => {
      if (!showsScreen()) return;
      const goOn = holdScreens();
      setSources(null);
      requestAnimationFrame(() => requestAnimationFrame(goOn));
    };
    window.addEventListener('blur', hide);
    return () => window.removeEventListener('blur', hide);
  }, []);
  useEffect(
    () => run(request('media:get-video-permissions', { connectionId: server.id }).then(setMay)),
    [server],
  );

  // Switching the sound off also silences a share that is already running.
  const setSound = (isOn: boolean) => {
    changeSettings({ shareSound: isOn });
    const share = shares.get().find((each) => each.server === server && each.sound);
    if (share && !isOn) stopSound(share);
  };

  const closed = useClosed();
  const expectSamePlace = useSamePlace(server);
  const begin = async (source: Source) => {
    const share = () => {
      expectSamePlace();
      return shareScreen(server, source, closed(), false, expectSamePlace);
    };
    if (await work(share)) done();
  };

  return (
    <div className="pick-source">
      {may.screen && !hasPreview && (
        <div className="pick-source-options">
          <Choice
            label={t('media.size')}
            value={String(shareHeight)}
            options={heights.map((height) => ({ value: String(height), label: `${height}p` }))}
            onChange={(height) => changeSettings({ shareHeight: Number(height) })}
          />
          <Choice
            label={t('media.rate')}
            value={String(shareRate)}
            options={rates.map((rate) => ({
              value: String(rate),
              label: t('media.perSecond', { count: rate }),
            }))}
            onChange={(rate) => changeSettings({ shareRate: Number(rate) })}
          />
          <Choice
            label={t('media.keeps')}
            value={shareKeeps === 'motion' ? 'motion' : 'size'}
            options={[
              { value: 'size', label: t('media.forText') },
              { value: 'motion', label: t('media.forFilm') },
            ]}
            onChange={(keeps) => changeSettings({ shareKeeps: keeps })}
          />
          <Switch
            title={t('media.withSound')}
            isOn={shareSound}
            disabled={busy} // a share that is just starting would ignore this switch
            onChange={setSound}
          />
          <p>{t('media.pick')}</p>
        </div>
      )}
      {hasPreview ? null : may.screen ? (
        <ul aria-busy={!sources} onPointerMove={onPointerMove} onPointerDown={onPointerMove}>
          {rows?.map((source) => (
            <li key={source.id}>
              <button
                type="button"
                disabled={busy || !canBeRead}
                title={source.label}
                onClick={() => void begin(source)}
              >
                {source.thumbnail ? <img src={source.thumbnail} alt="" /> : <Monitor size={32} aria-hidden />}
                <span>
                  {source.icon && <img src={source.icon} alt="" width={16} height={16} />}
                  <bdi>{source.label}</bdi>
                </span>
              </button>
            </li>
          ))}
        </ul>
      ) : (
        <p className="hint">{t('media.screenForbidden')}</p>
      )}
      <div className="pick-others">
        {may.camera && <PickCamera server={server} done={done} opened={setHasPreview} />}
        {!hasPreview && !isWatching && hasVideos && (
          <button
            type="button"
            className="kq-btn"
            onClick={() => {
              done();
              // after this dialog has closed and returned the focus
              setTimeout(() => askForVideo(server), 50);
            }}
          >
            <Users size={15} aria-hidden /> {t('together.title')}
          </button>
        )}
      </div>
      <Failure text={error} />
    </div>
  );
}

interface PickCameraProps {
  server: Server;
  done: () => void;
  opened: (isOpen: boolean) => void;
}

// The user sees their own camera picture before anybody else does.
function PickCamera({ server, done, opened }: PickCameraProps) {
  const [picture, setPicture] = useState<MediaStream | null>(null);
  const [cameras, setCameras] = useState<MediaDeviceInfo[]>([]);
  const { camera } = useStore(settings);
  const preview = useRef<{ isOpen: boolean; stream: MediaStream | null }>({ isOpen: false, stream: null });
  const { busy, error, work } = useWork();
  const show = (stream: MediaStream | null) => {
    preview.current.stream?.getTracks().forEach((track) => track.stop());
    preview.current.stream = stream;
    setPicture(stream);
    opened(!!stream);
  };
  // When the dialog closes, a camera that is not shared is switched off.
  useEffect(() => {
    const own = preview.current;
    own.isOpen = true;
    return () => {
      own.isOpen = false;
      own.stream?.getTracks().forEach((track) => track.stop());
    };
  }, []);

  // The number of the latest camera request: a slow camera may answer after the one that the user has chosen
  // next.
  const newest = useRef(0);
  const look = (deviceId: string) =>
    work(async () => {
      const own = ++newest.current;
      const { mediaDevices } = navigator;
      const stream = await mediaDevices
        .getUserMedia({ video: { ...cameraSize, deviceId } })
        .catch(({ name }: DOMException) => {
          throw new Error(t(name === 'NotFoundError' ? 'media.cameraMissing' : 'media.cameraTaken'));
        });
      // The browser gives the names of cameras only to pages that may use one.
      setCameras((await mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'videoinput'));
      if (preview.current.isOpen && own === newest.current) show(stream);
      else stream.getTracks().forEach((track) => track.stop());
    });
  const leave = () => {
    newest.current++;
    show(null);
  };
  const choose = (deviceId: string) => {
    changeSettings({ camera: deviceId });
    void look(deviceId);
  };
  const closed = useClosed();
  const expectSamePlace = useSamePlace(server);
  const begin = async () => {
    if (!(await work(expectSamePlace))) return;
    const stream = picture!;
    preview.current.stream = null; // from now on the share stops the camera
    if (await work(() => shareCamera(server, stream, closed()))) done();
    else show(null);
  };

  return (
    <div className="pick-camera">
      {picture && <Picture stream={picture} label={t('media.preview')} isMirrored />}
      <div>
        {picture && cameras.length > 1 && (
          <Choice
            label={t('media.tryCamera')}
            value={picture.getVideoTracks()[0]?.getSettings().deviceId ?? ''}
            options={cameras.map(({ deviceId, label }) => ({ value: deviceId, label }))}
            onChange={choose}
          />
        )}
        <button
          type="button"
          className="kq-btn"
          disabled={busy}
          onClick={() => void (picture ? begin() : look(camera))}
        >
          <Camera size={15} aria-hidden /> {t(picture ? 'media.showCamera' : 'media.tryCamera')}
        </button>
        {picture && (
          <button type="button" className="kq-btn" disabled={busy} onClick={leave}>
            {t('common.back')}
          </button>
        )}
        <Failure text={error} />
      </div>
    </div>
  );
}
