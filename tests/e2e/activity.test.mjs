// Users see which game another user plays and which music they hear, unless that user has switched off sharing.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

// Starts a program with this name and a window with this title. `argv0` is the process name that the program reports.
async function play(t, name, title, argv0 = name) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const file = join(folder, name);
  copyFileSync('/usr/bin/xmessage', file);
  const program = spawn(file, ['-title', title, 'x'], { argv0 });
  t.after(() => {
    program.kill();
    rmSync(folder, { recursive: true });
  });
  const listed = () => execFileSync('wmctrl', ['-l'], { encoding: 'utf8' }).split('\n').find((each) => each.endsWith(title));
  const window = (await until(title, listed)).split(' ')[0];
  execFileSync('xprop', ['-id', window, '-f', '_NET_WM_PID', '32c', '-set', '_NET_WM_PID', String(program.pid)]);
  return { window, end: () => program.kill() };
}

async function startPerson(t, settings, ...args) {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq/settings.json'), JSON.stringify(settings));
  const program = await startProgram(t, { ...english, home, args });
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  return { program, page };
}

test('a first start by a link also says that others see the activity', async (t) => {
  const server = await startServer(t);
  const { page } = await startPerson(t, {}, `tkqserver://${server.address}?nickname=Ana`);
  await page.locator('.dialog .kq-btn-primary').click();
  await shows(page, '.notices', 'everybody on your servers sees what you play');
});

test('a user sees what others play and listen to', async (t) => {
  const server = await startServer(t);
  const list = Array.from({ length: 100 }, (_, i) => ({
    name: `Harbour ${i}`,
    executables: [{ os: 'linux', name: `harbour-${i}` }],
  }));
  const { services, asked } = await startServices(t, { '/api/v9/applications/detectable': list });
  const ana = await startPerson(t, { services });
  const mira = await startPerson(t, { activity: { share: false } });

  await shows(ana.page, '.welcome', 'Others see what I play and listen to');
  await ipc(ana.page, 'connection:connect', { address: server.address, nickname: 'Ana' });
  const song = await play(t, 'spotify', 'The Lanterns - Nightdrive');
  await shows(ana.page, '.info-panel-shell', 'Listening to Spotify: The Lanterns - Nightdrive');

  // A user who joins later also sees which song Ana is listening to.
  await ipc(mira.page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await mira.page.locator('::-p-text(Ana)').click();
  const sees = (text) => shows(mira.page, '.info-panel-shell', text);
  await sees('Listening to Spotify: The Lanterns - Nightdrive');

  const game = await play(t, 'wine64-preloader', 'Half Life', String.raw`Z:\Steam\steamapps\common\Half_Life\hl.exe`);
  await sees('Playing Half Life');
  const listed = await play(t, 'harbour-7', 'In front');
  await sees('Playing Harbour 7');
  assert.equal(asked.filter((each) => each.includes('/detectable')).length, 1);
  execFileSync('xdotool', ['windowminimize', listed.window]);
  game.end();
  song.end();
  assert.equal((await ipc(ana.page, 'activity:get-current')).name, 'Harbour 7', 'minimised');

  // As soon as Ana switches sharing off, Mira no longer sees Ana's game and music.
  await ipc(ana.page, 'app:open-settings-window', { page: 'activity' });
  const settings = await ana.program.page('settings');
  await shows(settings, '.settings-page', 'Playing Harbour 7');
  await settings.locator('.switch').click();
  const gone = () => mira.page.$eval('.info-panel-shell', (panel) => !panel.textContent.includes('Playing'));
  await until('nothing about it', gone);
  await shows(settings, '.settings-page', 'Nothing');
  const everybody = await ipc(mira.page, 'connection:get-tree');
  assert.ok(!JSON.stringify(everybody).includes('"kind":"game"'), 'Mira shares nothing');
});
