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

// The second click, on a picture, begins.
export function askWhatToShow(server: Server): void {
  const content = <PickSource server={server} done={() => closeThis()} />;
  const closeThis = () => {
    const dialog = dialogs.get().find((each) => each.content === content);
    if (dialog) closeDialog(dialog);
  };
  openDialog({ title: t('media.show'), isPlain: true, content, buttons: [{ label: t('common.cancel') }] });
}

// What the user has before him stays where it is: a click shows it to the others at once.
const inPlace = (known: Source[], now: Source[]): Source[] => {
  const kept = known.flatMap(({ id }) => now.find((each) => each.id === id) ?? []);
  return [...kept, ...now.filter((each) => !kept.includes(each))];
};

const heights = [720, 1080, 1440, 2160];
const rates = [10, 30, 60];

// Whoever closes the question while something begins does not want it any more.
function useClosed(): () => AbortSignal {
  const closing = useRef(new AbortController());
  useEffect(() => {
    const own = (closing.current = new AbortController());
    return () => own.abort();
  }, []);
  return () => closing.current.signal;
}

// Others may have moved him since he was asked: what he chooses was meant for the people in the channel before.
function useSamePlace({ tree }: Server): () => void {
  const place = () => tree.self.get()?.parentId;
  const known = useRef(place());
  return () => {
    const [before, now] = [known.current, place()];
    if (!now || now === before) return;
    if (!before) return void (known.current = now);
    // Once the user has read it, the next click is for the people there. The second half of a double click is not.
    setTimeout(() => (known.current = now), timeToRead);
    throw new Error(t('channel.nowIn', { name: tree.get(now)?.name ?? '' }));
  };
}

function PickSource({ server, done }: { server: Server; done: () => void }) {
  const [sources, setSources] = useState<Source[] | null>(null);
  const [may, setMay] = useState({ screen: true, camera: true });
  const [hasPreview, setHasPreview] = useState(false); // of a camera: nothing else matters then
  const isWatching = useStore(together).some((each) => each.server === server); // that has a line of its own
  const hasVideos = useService('videos');
  const { shareHeight, shareRate, shareSound, shareKeeps } = useStore(settings);
  const { busy, error, work } = useWork();
  const canBeRead = useCanBeRead(true, !!sources); // a theme may lay the button that asks under any click

  // Their names at once, their pictures as soon as they are taken. He may have opened meanwhile what he wants to show.
  const list = async () => {
    const names = await request('media:list-sources', { thumbnails: false });
    setSources((known) => known ?? names);
    const found = await request('media:list-sources', { thumbnails: true });
    setSources((known) => known && inPlace(known, found));
  };
  useOnFocus(() => run(list()));
  const { rows, onPointerMove } = useCalmRows(sources, String(!sources));
  // Small pictures of all the user's windows are not for those who watch the screen.
  const showsWindows = !!sources?.some(({ kind }) => kind === 'window');
  useLayoutEffect(() => (showsWindows ? holdScreens() : undefined), [showsWindows]);
  // They would see a still one for as long as the user does something else: the list goes, and is read anew once the user
  // is back. A window that is minimised at once shows it again when it returns, so that they go on waiting.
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

  // What is on its way out already goes on without it, too.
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
            disabled={busy} // a share that is just beginning would miss it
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
              setTimeout(() => askForVideo(server), 50); // this dialog gives the focus back first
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

// The user sees himself before anybody else does.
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
  // What does not go out ends with the question.
  useEffect(() => {
    const own = preview.current;
    own.isOpen = true;
    return () => {
      own.isOpen = false;
      own.stream?.getTracks().forEach((track) => track.stop());
    };
  }, []);

  const newest = useRef(0); // attempt: one camera may take longer than the next
  const look = (deviceId: string) =>
    work(async () => {
      const own = ++newest.current;
      const { mediaDevices } = navigator;
      const stream = await mediaDevices
        .getUserMedia({ video: { ...cameraSize, deviceId } })
        .catch(({ name }: DOMException) => {
          throw new Error(t(name === 'NotFoundError' ? 'media.cameraMissing' : 'media.cameraTaken'));
        });
      // Their names are told only to who may use one.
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
    preview.current.stream = null; // it goes out, or has ended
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
