import assert from 'node:assert/strict';
import { test } from 'node:test';
import { load, program, soon } from './page.mjs';

// The exports of the plugin's main module. Each test replaces them.
globalThis.plugin = {};
window.__tkq.info.entryUrl = 'data:text/javascript,export default globalThis.plugin';
await soon();
const { default: electron } = await load('shim/electron.js');
program.calls.length = 0;
await load('host.js');
await soon();

const { BrowserWindow, dialog, globalShortcut } = electron;

let lastCall = 0;
async function call(method, args = {}) {
  program.tell({ call: ++lastCall, method, args });
  await soon();
  const [, { id, ...answer }] = program.calls.filter(([op]) => op === 'host.reply').at(-1);
  assert.equal(id, lastCall);
  return answer;
}

test('it is ready, starts the plugin and passes on what the program asks', async () => {
  assert.ok(program.calls.some(([op]) => op === 'host.ready'));
  const { error } = console;
  console.error = () => {};
  assert.deepEqual(await call('activate'), { ok: false, error: 'Plugin demo has no activate()' });
  globalThis.plugin.activate = () => Promise.reject(new Error('not today'));
  assert.deepEqual(await call('activate'), { ok: false, error: 'not today' });
  console.error = error;
  assert.deepEqual(await call('openUi'), { ok: true, value: { handled: false } });

  globalThis.plugin.activate = (ctx) => void (globalThis.ctx = ctx);
  assert.deepEqual(await call('activate'), { ok: true, value: { hasOpenUi: false } });
  globalThis.plugin.openUi = () => {};
  assert.deepEqual(await call('openUi'), { ok: true, value: { handled: true } });
  assert.deepEqual(await call('deactivate'), { ok: true, value: null });
  assert.deepEqual(await call('toString'), { ok: false, error: 'Unbekannter Host-Aufruf: toString' });
  assert.equal((await call('http', { port: 1 })).value.status, 503);
});

test('the context asks only for what the plugin may', async () => {
  const { ctx } = globalThis;
  program.asked();
  assert.equal(ctx.hasPermission(' '), false);
  await assert.rejects(
    ctx.connection.setOwnNickname('x'),
    /^Error: Plugin demo missing permission: connection.nickname$/,
  );
  await assert.rejects(ctx.connection.moveSelfToChannel(1), /connection.move/);
  assert.throws(() => ctx.events.onMuteState(() => {}), /events.mute/);
  assert.deepEqual(program.asked(), []);

  program.answers['connection.findClient'] = () => null;
  assert.equal(await ctx.connection.findClientByName('Ann'), null);
  assert.equal(await ctx.connection.getState(), undefined);
  program.answers['storage.get'] = ({ key }) =>
    key === '1' ? { found: true, value: null } : { found: false };
  assert.deepEqual([await ctx.storage.get(1), await ctx.storage.get('b')], [null, undefined]);
  program.asked();
  await ctx.storage.set('a', undefined);
  await ctx.storage.set('b', { when: new Date(0), what: () => {} });
  assert.deepEqual(
    program.asked().map(([, args]) => args.value),
    [null, { when: '1970-01-01T00:00:00.000Z' }],
  );
});

test('what it saves at its end is saved before it ends', async () => {
  const { storage } = globalThis.ctx;
  globalThis.plugin.deactivate = () => void storage.get('1').then(() => storage.set('1', 'last'));
  program.calls.length = 0;
  program.tell({ call: ++lastCall, method: 'deactivate', args: {} });
  while (!program.calls.some(([op]) => op === 'host.reply')) await soon();
  delete globalThis.plugin.deactivate;
  assert.deepEqual(
    program.calls.map(([op]) => op),
    ['storage.get', 'storage.set', 'host.reply'],
  );
});

test('voice requests arrive in the form that the program reads', async () => {
  const { voice } = globalThis.ctx;
  program.asked();
  await voice.setClientVolume('u-7', '0.5');
  await voice.setClientMuted(7, 1, 'tab');
  await voice.setWhisperTargets(null);
  await voice.setClientPose(7, { x: 1 });
  await voice.playTransmitSound('a.wav', { volume: 1, filePath: 'b.wav' });
  assert.deepEqual(program.asked(), [
    ['voice.setClientVolume', { clientId: 'u-7', volume: 0.5 }],
    ['voice.setClientMuted', { clientId: 7, muted: true, connectionId: 'tab' }],
    ['voice.setWhisperTargets', { clientIds: [] }],
    ['voice.setClientPose', { clientId: 7, pose: { x: 1 } }],
    ['voice.playTransmitSound', { volume: 1, filePath: 'a.wav' }],
  ]);
});

test('events are asked for once, and heard by all who want them', async () => {
  const { ctx } = globalThis;
  program.asked();
  const heard = [];
  const { error } = console;
  console.error = () => heard.push('error');
  const stop = ctx.events.onTalkState(() => {
    heard.push('first');
    stopOther();
    throw new Error('no such friend');
  });
  const stopOther = ctx.events.onTalkState(({ name }) => heard.push(name));
  program.tell({ event: 'talk', payload: { name: 'Ann' } }, { event: 'unknown', payload: {} });
  console.error = error;
  assert.deepEqual(heard, ['first', 'error', 'Ann']);
  stop();
  stop();
  stopOther();
  await soon();
  const mistakes = program.calls.filter(([op]) => op === 'host.mistake');
  assert.deepEqual(mistakes, [['host.mistake', { text: 'no such friend' }]]);
  assert.deepEqual(program.asked(), [
    ['events.subscribe', { kind: 'talk' }],
    ['events.unsubscribe', { kind: 'talk' }],
  ]);
});

test('windows open with their page and close when the program says so', async () => {
  program.asked();
  const heard = [];
  const never = new BrowserWindow();
  never.on('closed', () => heard.push('never opened'));
  never.close();
  await assert.rejects(never.loadURL('http://localhost:1/'), /Object has been destroyed/);

  const window = new BrowserWindow({ width: 300, show: false, title: 'Team' });
  await window.webContents.executeJavaScript('1');
  assert.deepEqual(program.asked(), []);
  const tell = (event) => program.tell({ event: '__window', payload: { winId: 2, event } });
  window.setSize(300, 200);
  window.loadURL('http://localhost:1/');
  window.showInactive();
  // `executeJavaScript` runs the script only when the page has loaded
  const done = window.webContents.executeJavaScript('go()');
  await soon();
  assert.equal(program.calls.length, 2);
  tell('did-finish-load');
  await done;
  await window.loadURL('http://localhost:1/#/more');
  assert.equal(window.webContents.isLoading(), false);
  program.calls.pop();
  const open = program.answers['window.open'];
  for (const [code, address] of [['EIO', 'http://localhost:1/#/more'], ['ERR_CONNECTION_REFUSED', 'http://localhost:2/']]) {
    program.answers['window.open'] = () => program.refuse(code);
    await assert.rejects(window.loadURL('http://localhost:2/'), { code });
    assert.equal(window.webContents.getURL(), address);
    program.calls.pop();
  }
  program.answers['window.open'] = open;
  assert.deepEqual(program.asked(), [
    [
      'window.open',
      {
        winId: 2,
        url: 'http://localhost:1/',
        options: { title: 'Team', show: false, width: 300, height: 200 },
      },
    ],
    ['window.action', { winId: 2, action: 'showInactive' }],
    ['window.action', { winId: 2, action: 'eval', code: 'go()' }],
  ]);
  for (const name of ['ready-to-show', 'focus', 'close', 'closed']) window.on(name, () => heard.push(name));
  window.close();
  assert.equal(window.isDestroyed(), false);
  for (const event of ['did-finish-load', 'focus', 'closed', 'closed']) tell(event);
  assert.deepEqual(heard, ['never opened', 'ready-to-show', 'focus', 'close', 'closed']);
  assert.deepEqual(BrowserWindow.getAllWindows(), []);
});

test('dialogs and keys', async () => {
  program.answers['dialog.open'] = () => ({ canceled: true, filePaths: [] });
  program.answers['dialog.message'] = () => ({ response: 0 });
  program.asked();
  assert.equal(dialog.showOpenDialogSync(new BrowserWindow(), null), undefined);
  await dialog.showMessageBox(null, { message: 'a', detail: 'b' });
  await dialog.showMessageBox({ detail: 'b' });
  assert.deepEqual(
    program.asked().map(([, args]) => args),
    [{ properties: ['openFile'], filters: [] }, { message: 'a\n\nb' }, { message: 'b' }],
  );

  const pressed = [];
  program.answers['shortcut.register'] = ({ accel }) => accel !== 'taken';
  assert.equal(
    globalShortcut.register('taken', () => {}),
    false,
  );
  assert.equal(
    globalShortcut.register('Ctrl+K', () => pressed.push('K')),
    true,
  );
  assert.equal(
    globalShortcut.register('Ctrl+K', () => pressed.push('again')),
    false,
  );
  for (const accel of ['Ctrl+K', 'Ctrl+L']) program.tell({ event: '__shortcut', payload: { accel } });
  assert.deepEqual(pressed, ['K']);
});

test('when the program closes the connection, no call keeps waiting', async () => {
  const call = window.__tkq.rpc('log', {});
  program.socket.onclose();
  await assert.rejects(call);
  await assert.rejects(window.__tkq.rpc('log', {}));
});
