import { expect, test, vi } from 'vitest';
import type { Server } from '../../stores/servers';
import { startCapture } from './capture';
import { shares, shareScreen, stop, viewers } from './shares';

const { sent, known, session } = vi.hoisted(() => ({
  sent: [] as string[],
  known: { ok: true },
  session: {
    replaceTrack: vi.fn(async () => {}),
    sendTracks: async () => ({ screen: 1 }),
    setQuality: async () => {},
    rest: async () => {},
    isResting: () => false,
    hide: vi.fn(),
  },
}));
vi.mock('../../backend/backend', () => ({
  quietly: () => {},
  request: async (name: string) => {
    sent.push(name.replace('media:', ''));
    return { bitrate: 1, ...known };
  },
}));
vi.mock('../../stores/servers', () => ({ onServer: () => ({}), serverById: () => server }));
vi.mock('./sessions', () => ({ hasSession: () => true, sessionOf: () => session }));
vi.mock('./capture', () => ({ startCapture: vi.fn() }));

const server = { id: 'a' } as Server;
vi.stubGlobal(
  'MediaStream',
  class {
    constructor(readonly tracks: object[]) {}
    getVideoTracks = () => this.tracks;
  },
);

const share = async (label: string, hasSound: boolean) => {
  const capture = { size: {}, video: { label }, audio: hasSound ? {} : null, end: vi.fn(), rest: vi.fn() };
  vi.mocked(startCapture).mockResolvedValue(capture as unknown as Awaited<ReturnType<typeof startCapture>>);
  await shareScreen(server, { id: label, label, kind: 'window' }, undefined, true);
  return capture;
};

test.each([
  ['the viewers go on watching', false, false, true, ['configure-broadcast']],
  ['also if it has no sound any more', true, false, true, ['configure-broadcast']],
  ['also if both have sound', true, true, true, ['configure-broadcast']],
  ['the first share with sound starts anew', false, true, true, ['stop-stream', 'start-screen-share']],
  [
    'a share that the server does not go on with starts anew',
    false,
    false,
    false,
    ['configure-broadcast', 'stop-stream', 'start-screen-share'],
  ],
])('the user shares another window: %s', async (_, hadSound, hasSound, ok, told) => {
  viewers.set([{ server, names: [], screen: 0, camera: 0 }]); // the server has not said who watches
  const before = await share('A', hadSound);
  sent.splice(0);
  session.hide.mockClear();
  known.ok = ok;
  const now = await share('B', hasSound);
  expect(sent).toEqual(told);
  expect(before.end).toHaveBeenCalledOnce();
  if (told[0] === 'configure-broadcast')
    expect(session.replaceTrack).toHaveBeenCalledWith('screen', now.video);
  if (hadSound && hasSound) expect(session.replaceTrack).toHaveBeenCalledWith('screen-sound', now.audio);
  expect(now.rest).toHaveBeenLastCalledWith(false);
  if (hadSound && !hasSound) expect(session.hide).toHaveBeenCalled();
  expect(shares.get().map(({ name }) => name)).toEqual(['B']);
  stop(shares.get()[0]!);
});
