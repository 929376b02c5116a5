// Push-to-talk and whisper keys work with real key presses, whichever window has the focus.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openMenu } from './menu.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';
import { hum } from './hum.mjs';

const key = (direction, name) => execFileSync('xdotool', [`key${direction}`, name]);

test('keys decide when others hear us', async (t) => {
  const server = await startServer(t);
  const mira = await (await startProgram(t)).page('main');
  const ana = await (await startProgram(t)).page('main');
  for (const [nickname, page] of Object.entries({ Mira: mira, Ana: ana })) {
    await page.waitForSelector('.voice-dock'); // waits until the page has sent its stored shortcuts to the program
    await ipc(page, 'voice:set-voice-activation', { enabled: false, pushToTalk: true });
    assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname }), 'connected');
  }
  await ana.evaluate(() => {
    window.kq.on(({ channel, args: [talk] }) => {
      if (channel === 'connection:on-talking-changed' && !talk.isSelf) window.talk = talk;
    });
  });
  const heard = (talking, whispering) =>
    until(`talking ${talking}, whispering ${whispering}`, () =>
      ana.evaluate(
        (...wanted) => window.talk?.talking === wanted[0] && window.talk.whispering === wanted[1],
        talking,
        whispering,
      ),
    );
  hum(t);

  await t.test('push-to-talk', async () => {
    await ipc(mira, 'voice:configure-ptt', { enabled: true, binding: 'ctrl+f8' });
    key('down', 'ctrl');
    key('down', 'F8');
    await heard(true, false);
    key('up', 'F8');
    await heard(false, false);
    key('up', 'ctrl');
  });

  await t.test('a whisper key finds its person when it is pressed', async () => {
    const { uniqueId } = await ipc(ana, 'identity:get-active');
    const hold = { id: 'ana', binding: 'f9', label: 'Ana', targetUids: [uniqueId] };
    await ipc(mira, 'voice:configure-whisper-holds', { holds: [hold] });
    key('down', 'F9');
    await heard(true, true);
    assert.equal((await ipc(mira, 'voice:get-state')).whisperTarget.listId, 'ana');
    key('up', 'F9');
    await heard(false, false);
  });
});

test('the mute key works exactly once, wherever the focus is', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  await main.waitForSelector('.voice-dock');
  const isMuted = async () => (await ipc(main, 'voice:get-state')).muted;
  const works = async (where, name = 'm', press = () => execFileSync('xdotool', ['key', name])) => {
    const before = await isMuted();
    await press();
    await until(`the key, ${where}`, async () => (await isMuted()) !== before);
    await sleep(500);
    assert.notEqual(await isMuted(), before, where);
  };
  const hotkeys = [{ action: 'microphone-toggle', binding: 'm' }];
  await ipc(main, 'app:patch-view-preferences', { hotkeys });
  await ipc(main, 'voice:configure-hotkey-actions', { actions: [{ id: 'microphone-toggle', binding: 'm' }] });
  await until('the focus', () => main.evaluate(() => document.hasFocus()));

  await main.evaluate(() => {
    const slider = document.body.appendChild(document.createElement('input'));
    slider.type = 'range';
    slider.focus();
  });
  await works('on a slider');
  // X11 sometimes reports a held key as pressed and released several times.
  await works('while it is held', 'm', () =>
    main.evaluate(() => {
      for (const type of ['keydown', 'keyup', 'keydown', 'keyup'])
        document.activeElement.dispatchEvent(new KeyboardEvent(type, { key: 'm', code: 'KeyM', bubbles: true }));
    }),
  );
  void ipc(main, 'context-menu:show', { items: [{ id: 'a', label: 'Alpha' }], x: 300, y: 300 });
  await until('the menu', () => openMenu(program));
  await works('in a menu');
  execFileSync('xdotool', ['key', 'Escape']);
  await until('the closed menu', async () => !(await openMenu(program)));
  await works('after it');

  // Adds a frame and gives it the focus, like the player of a video that users watch together.
  const frame = await main.evaluateHandle(() => {
    const frame = document.createElement('iframe');
    frame.srcdoc = 'A video';
    frame.style = 'position: fixed; inset: 100px; z-index: 9999';
    return document.body.appendChild(frame);
  });
  await until('the focus in the frame', async () => {
    await frame.click();
    return main.evaluate(() => document.activeElement.tagName === 'IFRAME');
  });
  await works('in a frame');
  await frame.evaluate((each) => each.remove());
  await sleep(1000);
  await works('when the frame has gone');

  await ipc(main, 'app:open-settings-window', { page: 'hotkeys' });
  const settings = await program.page('settings');
  await until('the focus', () => settings.evaluate(() => document.hasFocus()));
  const choice = (await settings.$$('.key-capture button:first-child'))[1];
  await choice.click();
  const before = await isMuted();
  execFileSync('xdotool', ['key', 'F7']);
  await until('the chosen key', () => choice.evaluate((each) => each.innerText === 'F7'));
  await sleep(100); // a second press within 80 ms would count as a held key
  assert.equal(await isMuted(), before);
  await works('right after it was chosen', 'F7');
  assert.doesNotMatch(program.output, /EvalError/);
});

test('the space bar talks, and presses nothing meanwhile', async (t) => {
  const server = await startServer(t);
  const page = await (await startProgram(t)).page('main');
  await page.waitForSelector('.voice-dock');
  await ipc(page, 'app:patch-view-preferences', { pushToTalkKey: 'space' });
  await ipc(page, 'voice:configure-ptt', { enabled: true, binding: 'space' });
  await ipc(page, 'voice:set-voice-activation', { enabled: false, pushToTalk: true });
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await page.waitForSelector('.tree-row.self');
  await page.evaluate(() => {
    window.heard = { repeats: 0, ups: 0 };
    addEventListener('keydown', ({ repeat }) => (window.heard.repeats += repeat), true);
    addEventListener('keyup', () => ++window.heard.ups, true);
  });
  const talkAt = async (button) => {
    await page.waitForSelector(button);
    await page.focus(button);
    const { repeats, ups } = await page.evaluate(() => window.heard);
    key('down', 'space');
    await until('an open microphone', async () => (await ipc(page, 'voice:get-state')).pttHeld);
    await until('a held key', () => page.evaluate((before) => window.heard.repeats > before + 5, repeats));
    key('up', 'space');
    await until('its release', () => page.evaluate((before) => window.heard.ups > before, ups));
    assert.ok(await page.$(`${button}:focus`), button);
  };

  await talkAt('.voice-switch');
  const { muted, deafened } = await ipc(page, 'voice:get-state');
  assert.deepEqual({ muted, deafened }, { muted: false, deafened: false });
  await page.locator('.chat-input-row textarea').fill('not sent yet');
  await page.click('.server-tab.active .close');
  await talkAt('.dialog .kq-btn-danger');
  execFileSync('xdotool', ['key', 'Escape']);
  await page.locator('.chat-input-row textarea').fill('');
  await server.stop();
  await talkAt('.tree-state button');
  assert.equal((await ipc(page, 'connection:list')).connections[0].state, 'reconnecting');
});

test('every key can be chosen, also one for accents and one that types no English letter', async (t) => {
  const program = await startProgram(t);
  await ipc(await program.page('main'), 'app:open-settings-window', { page: 'hotkeys' });
  const page = await program.page('settings');
  await until('the focus', () => page.evaluate(() => document.hasFocus()));
  // Changes the keyboard layout. The browser does not notice that, and still uses the layout from its start.
  execFileSync('setxkbmap', ['de']);
  t.after(() => execFileSync('setxkbmap', ['us']));
  for (const [code, name] of [
    ['49', '^'],
    ['21', '´'],
    ['47', 'Ö'],
    ['191', 'F13'], // the browser has no name for this key
  ]) {
    const choice = await page.waitForSelector('.key-capture button');
    await choice.click();
    execFileSync('xdotool', ['key', code]);
    await until(`${name} as the key`, () => choice.evaluate((each, text) => each.innerText === text, name));
    key('down', code);
    await until('an open microphone', async () => (await ipc(page, 'voice:get-state')).pttHeld);
    key('up', code);
    await until('a closed one', async () => !(await ipc(page, 'voice:get-state')).pttHeld);
  }

  // When the user presses "Return" on this button, the program waits for the key that they want to choose. They
  // release "Return" only after that, and the program must not take it as the chosen key.
  const choice = await page.$('.key-capture button');
  const says = (text) => until(text, () => choice.evaluate((each, text) => each.innerText === text, text));
  await choice.focus();
  execFileSync('xdotool', ['key', 'Return']);
  await says('Taste drücken …');
  await sleep(200);
  await says('Taste drücken …');
  execFileSync('xdotool', ['key', 'Menu']);
  await says('Diese Taste lässt sich nicht verwenden.');
  execFileSync('xdotool', ['key', 'Escape']);
  await says('F13');

  const hotkeys = [{ action: 'sound-toggle', binding: '^' }];
  await ipc(page, 'app:patch-view-preferences', { hotkeys });
  await page.evaluate(() => document.activeElement.blur());
  execFileSync('xdotool', ['key', '49']);
  await until('silence', async () => (await ipc(page, 'voice:get-state')).deafened);
});

test('a held "^" to talk writes nothing into the message beside which the user has clicked', async (t) => {
  const server = await startServer(t);
  const page = await (await startProgram(t)).page('main');
  await page.waitForSelector('.voice-dock');
  await ipc(page, 'app:patch-view-preferences', { pushToTalkKey: '^' });
  await ipc(page, 'voice:set-voice-activation', { enabled: false, pushToTalk: true });
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  execFileSync('setxkbmap', ['de']);
  t.after(() => execFileSync('setxkbmap', ['us']));
  const field = await page.waitForSelector('.chat-input-row textarea:enabled');
  await field.click();
  await page.click('.tree-row.channel');
  key('down', '49');
  await sleep(1000); // the key repeats, and two accents are a "^"
  key('up', '49');
  await sleep(200);
  assert.equal(await field.evaluate(({ value }) => value), '');
});

test('if the keyboard cannot be watched, the focused window passes on its keys until it loses the focus', async (t) => {
  // Simulates Wayland by the environment variable. The window itself runs on X11.
  const program = await startProgram(t, { env: { WAYLAND_DISPLAY: 'nowhere', QT_QPA_PLATFORM: 'xcb' } });
  const page = await program.page('main');
  await page.waitForSelector('.voice-dock');
  const hotkeys = [
    { action: 'microphone-mute', binding: 'ctrl+m' },
    { action: 'sound-toggle', binding: 'mouse4' },
  ];
  await ipc(page, 'app:patch-view-preferences', { pushToTalkKey: 'f8', hotkeys });
  const { backgroundCapable } = await ipc(page, 'voice:configure-ptt', { enabled: true, binding: 'f8' });
  assert.equal(backgroundCapable, false);
  const held = (wanted) =>
    until(`the key held: ${wanted}`, async () => (await ipc(page, 'voice:get-state')).pttHeld === wanted);
  await until('the focus', () => page.evaluate(() => document.hasFocus()));
  execFileSync('setxkbmap', ['ru']);
  t.after(() => execFileSync('setxkbmap', ['us']));
  // Presses Ctrl and the key that typed M when the user chose the shortcut. With the new keyboard layout this key
  // types another letter, but the shortcut must still work.
  execFileSync('xdotool', ['keydown', '37', 'key', '58', 'keyup', '37']);
  await until('a closed microphone', async () => (await ipc(page, 'voice:get-state')).muted);
  execFileSync('xdotool', ['getactivewindow', 'mousemove', '--window', '%1', '300', '300', 'click', '8']);
  await until('silence', async () => (await ipc(page, 'voice:get-state')).deafened);
  key('down', 'F8');
  await held(true);
  key('up', 'F8');
  await held(false);
  key('down', 'F8');
  await held(true);
  execFileSync('xdotool', ['getactivewindow', 'windowminimize']);
  await held(false);
  key('up', 'F8');
});
