import { onEvent, quietly, request } from '../../backend/backend';
import { run, showNotice } from '../../stores/dialogs';
import { onServer, type Server, serverById } from '../../stores/servers';
import { settings } from '../../stores/settings';
import { Store } from '../../stores/store';
import { say, t, type TextKey } from '../../texts';
import { startCapture } from './capture';
import type { Source, Video, Viewer } from './channels';
import type { Line } from './session';
import { hasSession, sessionOf } from './sessions';

// Something of the user's that goes out at this moment.
export interface Share {
  server: Server;
  video: Video;
  name: string; // of the screen, window or camera
  picture: MediaStream; // what the others see
  capture: number | null;
  isHidden?: boolean; // the window is minimised: the others see its last picture
  end: () => void; // of the pictures, at once
  again: () => Promise<void>;
}

export const shares = new Store<Share[]>([]);
export const viewers = new Store<{ server: Server; list: Viewer[] }[]>([]);

const lines: Record<Video, Line[]> = { screen: ['screen', 'screen-sound'], camera: ['camera'] };
// It may stand there anew: hidden, for instance.
const isOut = ({ picture }: Share) => shares.get().some((each) => each.picture === picture);
const find = (server: Server, video: Video) =>
  shares.get().find((each) => each.server === server && each.video === video);

const bitrateOf = (height: number, fps: number) => Math.round(height * height * (16 / 9) * fps * 0.12);

export async function shareScreen(server: Server, source: Source): Promise<void> {
  const { shareHeight, shareRate, shareSound, shareKeeps } = settings.get();
  const capture = await startCapture(server, source, {
    height: shareHeight,
    fps: shareRate,
    sound: shareSound,
  });
  if (shareSound && !capture.audio) showNotice(t('media.noSound'));
  await show({
    server,
    video: 'screen',
    name: source.label,
    picture: new MediaStream([capture.video]),
    capture: capture.id,
    end: capture.end,
    again: () => shareScreen(server, source),
    sound: capture.audio,
    quality: {
      bitrate: bitrateOf(shareHeight, shareRate),
      keeps: shareKeeps === 'motion' ? 'motion' : 'size',
    },
  });
}

export async function shareCamera(server: Server, picture: MediaStream): Promise<void> {
  const [track] = picture.getVideoTracks();
  if (!track) return;
  const { deviceId } = track.getSettings();
  await show({
    server,
    video: 'camera',
    name: track.label,
    picture,
    capture: null,
    end: () => track.stop(),
    again: async () =>
      shareCamera(server, await navigator.mediaDevices.getUserMedia({ video: { deviceId } })),
    sound: null,
    quality: { bitrate: 2_000_000, keeps: 'motion' },
  });
  track.onended = () => {
    const share = find(server, 'camera');
    if (share) stopFor(share, t('media.ended.camera'));
  };
}

interface Wish extends Share {
  sound: MediaStreamTrack | null;
  quality: { bitrate: number; keeps: 'size' | 'motion' };
}

async function show({ sound, quality, ...share }: Wish): Promise<void> {
  const { server, video, picture } = share;
  const before = find(server, video);
  if (before) stop(before);
  // In sight from the first moment: the user can stop what has not begun yet.
  shares.set([...shares.get(), share]);
  try {
    const [track] = picture.getVideoTracks();
    const numbers = await sessionOf(server).show({
      [video]: track,
      ...(sound && { 'screen-sound': sound }),
    });
    if (!isOut(share)) return;
    const { bitrate } = await request(
      video === 'screen' ? 'media:start-screen-share' : 'media:start-camera',
      {
        ...onServer(server),
        ssrc: numbers[video] ?? 0,
        ...(sound && { audioSsrc: numbers['screen-sound'] }),
        maxBitrate: quality.bitrate,
      },
    );
    await sessionOf(server).setQuality(video, { ...quality, bitrate });
  } catch (error) {
    if (!isOut(share)) return; // the user has stopped it meanwhile
    stop(share);
    throw error;
  }
}

// First nothing leaves this computer any more, then the server hears of it.
function remove(share: Share): void {
  share.end();
  shares.set(shares.get().filter((each) => each.picture !== share.picture));
  if (hasSession(share.server)) sessionOf(share.server).hide(lines[share.video]);
}

export function stop(share: Share): void {
  remove(share);
  if (serverById(share.server.id) === share.server)
    quietly(request('media:stop-stream', { ...onServer(share.server), mode: share.video }));
}

// Not by the user: he reads why, and can begin again with one click.
function stopFor(share: Share, reason: string): void {
  stop(share);
  showNotice(t('media.ended', { name: share.name, reason }), true, {
    label: t('media.again'),
    run: () => run(share.again()),
  });
}

const captureEnds: Record<string, TextKey> = {
  'source-closed': 'media.ended.closed',
  stalled: 'media.ended.stalled',
  failed: 'media.ended.failed',
  disconnected: 'media.ended.line',
};

export function startShares(): void {
  const ofCapture = (id: number) => shares.get().find(({ capture }) => capture === id);
  onEvent('media:on-native-capture-ended', ({ id, reason }) => {
    const share = ofCapture(id);
    if (share) stopFor(share, t(captureEnds[reason] ?? 'media.ended.failed'));
  });
  onEvent('media:on-native-capture-hidden', ({ id, hidden: isHidden }) => {
    const share = ofCapture(id);
    if (share) shares.set(shares.get().map((each) => (each === share ? { ...share, isHidden } : each)));
  });
  onEvent('media:on-local-broadcast-ended', ({ connectionId, mode, message, words, reason }) => {
    const share = shares.get().find((each) => each.server.id === connectionId && each.video === mode);
    if (!share) return;
    stopFor(share, reason === 'disconnected' ? t('media.ended.line') : say(words ?? message));
  });
  onEvent('connection:on-own-stream-viewers-changed', ({ connectionId, viewers: list }) => {
    const server = serverById(connectionId);
    if (server) viewers.set([...viewers.get().filter((each) => each.server !== server), { server, list }]);
  });
}

export function endShares(server: Server): void {
  for (const share of shares.get()) if (share.server === server) stopFor(share, t('media.ended.line'));
  viewers.set(viewers.get().filter((each) => each.server !== server));
}
