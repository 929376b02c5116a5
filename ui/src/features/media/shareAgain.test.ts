import { expect, test, vi } from 'vitest';
import * as world from '../../../dev/world';
import { ChannelTree } from '../../stores/channelTree';
import { notices } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { startCapture } from './capture';
import { shares, startShares } from './shares';

const screen = { id: 'screen:0:0', label: 'Screen', kind: 'screen' };
const tree = new ChannelTree();
const server = { tree } as unknown as Server;
vi.mock('../../backend/backend', () => ({
  errorText: ({ message }: Error) => message,
  onEvent: () => {},
  request: async () => [screen],
}));
vi.mock('../../stores/servers', () => ({ serverAt: () => server }));
vi.mock('./capture', () => ({ startCapture: vi.fn() }));

const moveTo = (channel: number) => {
  const people = (number: number) => (number === channel ? [world.client(1, number, 'Me', ['self'])] : []);
  const channels = [1, 2].map((number) => world.channel(number, `Room ${number}`, people(number)));
  tree.replace([world.server('S', channels)]);
};

test.each([
  ['the desktop asks what to share again', { screen }],
  ['the camera opens again', { camera: 'front' }],
])('if the user is moved while %s, nothing is shared in the new channel', async (_, origin) => {
  const ended = { place: { id: 'c1', address: 'a' }, name: 'Picture', origin };
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify([ended]), setItem: () => {} });
  const end = vi.fn();
  vi.mocked(startCapture).mockImplementation(async () => {
    moveTo(2);
    return { end } as unknown as Awaited<ReturnType<typeof startCapture>>;
  });
  const getUserMedia = async () => {
    moveTo(2);
    return { getTracks: () => [{ stop: end }], getVideoTracks: () => [] };
  };
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  moveTo(1);
  notices.set([]);
  startShares(() => {});
  notices.get()[0]!.action!.run();
  await vi.waitFor(() => expect(end).toHaveBeenCalled());
  expect(shares.get()).toEqual([]);
});
