import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import * as world from '../../../dev/world';

const addEventListener = () => {};

// A mock desktop. `shown` contains the open notifications. `isHidden`: the window is hidden, and not just
// behind others.
function playDesktop(isHidden: boolean) {
  vi.resetModules();
  vi.useFakeTimers();
  const backend = playBackend();
  const shown: string[] = [];
  class Notice {
    static requestPermission = () => Promise.resolve('granted');
    onshow = () => {};
    private words: string;
    constructor(title: string, { body }: { body: string }) {
      queueMicrotask(() => this.onshow());
      shown.push((this.words = `${title}: ${body}`));
    }
    close() {
      shown.splice(shown.indexOf(this.words), 1);
    }
  }
  const page = Object.assign(new EventTarget(), { kq: backend.door });
  vi.stubGlobal('Notification', Notice);
  vi.stubGlobal('window', page);
  vi.stubGlobal('document', {
    hasFocus: () => false,
    hidden: isHidden,
    addEventListener,
    documentElement: {},
  });
  return { backend, shown, focus: () => page.dispatchEvent(new Event('focus')) };
}

test('users whose window is behind others or hidden are notified that others hear them', async () => {
  const { backend, shown, focus } = playDesktop(false);
  await (await import('../../texts')).loadLanguage('en');
  (await import('../../stores/servers')).startServers();
  (await import('../../stores/voice')).startVoice();
  (await import('./openMicrophone')).tellOpenMicrophone();
  const { closeByCross, watchQuitQuestion } = await import('./closing');
  watchQuitQuestion();
  const { changeSettings } = await import('../../stores/settings');
  const { voice } = await import('../../stores/voice');
  const pass = () => vi.advanceTimersByTimeAsync(60_000);
  const hear = (part: object) => backend.emit('voice:on-state-changed', { ...voice.get()!, ...part });
  await pass();
  hear({ microphoneConnectionId: 'c1', pushToTalk: false });
  await pass();
  expect(shown).toEqual([expect.stringMatching(/^Microphone open: /)]);
  focus();
  await pass();
  expect(shown).toEqual([]);

  changeSettings({ closing: 'hide' });
  for (const [pushToTalk, count] of [
    [false, 1],
    [true, 0],
  ] as const) {
    hear({ pushToTalk });
    closeByCross();
    backend.emit('app:on-quit-confirm', { connected: true, unsaved: [], forUpdate: false });
    await pass();
    expect(shown).toHaveLength(count);
    focus();
    await pass();
    expect(shown).toEqual([]);
  }
});

test('users who have forgotten their open microphone are notified when others hear it again', async () => {
  const { backend, shown } = playDesktop(true);
  await (await import('../../texts')).loadLanguage('en');
  const servers = await import('../../stores/servers');
  servers.startServers();
  (await import('../../stores/voice')).startVoice();
  (await import('./openMicrophone')).tellOpenMicrophone();
  const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * 60_000);
  const come = (state: string) =>
    backend.emit('connection:on-state-changed', { connectionId: 'c1', state } as never);
  const { voice } = await import('../../stores/voice');
  await pass(1);
  const hear = (part: object) => backend.emit('voice:on-state-changed', { ...voice.get()!, ...part });
  hear({ microphoneConnectionId: 'c1', pushToTalk: false });
  await pass(1);
  shown.splice(0); // the notification that appears at the start is not checked here

  for (const [minutes, pushToTalk, isTold] of [
    [5, false, false],
    [30, false, true],
    [30, true, false],
  ] as const) {
    hear({ pushToTalk });
    come('reconnecting');
    await pass(minutes);
    come('connected');
    await pass(1);
    expect(shown.splice(0), `${minutes} minutes`).toHaveLength(Number(isTold));
  }

  // There is a notification even if the window has the focus, because the user may not be at the computer.
  hear({ pushToTalk: false });
  vi.stubGlobal('document', { hasFocus: () => true, hidden: false, addEventListener, documentElement: {} });
  come('reconnecting');
  await pass(30);
  come('connected');
  await pass(1);
  expect(shown.splice(0)).toHaveLength(1);

  // After a long sleep the microphone is muted, and also after the window has hung. The notice stays until the
  // user unmutes it, here or in another window.
  const { notices } = await import('../../stores/dialogs');
  for (const reason of ['voice:on-closed-after-sleep', 'app:on-lost-page-back'] as const) {
    hear({ muted: true });
    backend.emit(reason, null);
    await pass(1);
    expect(notices.get(), reason).toMatchObject([{ action: { label: 'Unmute microphone' } }]);
    hear({ muted: false });
    expect(notices.get(), reason).toEqual([]);
  }
  // The user has unmuted it while the window still hung.
  backend.emit('app:on-lost-page-back', null);
  expect(notices.get()).toEqual([]);
});

test('users whom somebody moves to where others hear them are notified, also outside of the window', async () => {
  const { backend, shown, focus } = playDesktop(false);
  await (await import('../../texts')).loadLanguage('en');
  const { serverById, startServers } = await import('../../stores/servers');
  startServers();
  (await import('../../stores/voice')).startVoice();
  (await import('./ownPlace')).watchOwnPlaces();
  const { voice } = await import('../../stores/voice');
  const pass = () => vi.advanceTimersByTimeAsync(10_000);
  await pass();
  const { tree } = serverById('c1')!;
  const enter = (cid: number, canTalk: boolean) =>
    tree.patch({ changed: [world.client(1, cid, 'Mira', ['self'], { canTalk })], removed: [] });
  const hear = (part: object) =>
    backend.emit('voice:on-state-changed', {
      ...voice.get()!,
      ...{ microphoneConnectionId: 'c1', pushToTalk: false },
      ...part,
    });
  const inSpiele = ['Microphone open: Harbour Lights: You are now in Spiele.'];
  for (const [name, couldTalk, state, told] of [
    ['could not talk before', false, {}, inSpiele],
    ['could talk before', true, {}, []],
    ['push-to-talk', false, { pushToTalk: true }, []],
    ['heard on another server', false, { microphoneConnectionId: 'c2' }, []],
  ] as const) {
    hear(state);
    enter(7, couldTalk);
    await pass();
    focus();
    await pass();
    enter(4, true);
    await pass();
    expect(shown, name).toEqual(told);
    focus();
    await pass();
  }

  // The user's channel has gone while the connection was lost.
  hear({});
  backend.emit('connection:on-place-lost', { connectionId: 'c1' });
  await pass();
  expect(shown).toEqual(inSpiele);
});
