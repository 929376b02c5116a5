// Users hear when somebody joins or leaves: one sound for each event, from the sound pack that they have chosen.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram, until } from './program.mjs';
import { english, press } from './reading.mjs';
import { startServer } from './server.mjs';
import { fillCatalog, startServices } from './services.mjs';
import { listen, sayings } from './sound.mjs';

const seconds = (file) => Number(execFileSync('soxi', ['-D', file], { encoding: 'utf8' }));

test('events are heard', async (t) => {
  const server = await startServer(t);
  const catalog = await startServices(t);
  fillCatalog(catalog);
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq/settings.json'), JSON.stringify({ services: catalog.services }));
  const program = await startProgram(t, { ...english, home, eventSounds: true });
  const main = await program.page('main');
  const guest = await (await startProgram(t, english)).page('main');
  const connect = async (page, nickname) => {
    await ipc(page, 'connection:connect', { address: server.address, nickname });
    await until('the connection', async () => (await ipc(page, 'connection:get-state')) === 'connected');
  };
  // Records the loudspeaker while something happens. Returns how many seconds each spoken sentence lasts.
  const heardWhile = async (happens) => {
    const stop = await listen('speaker');
    await happens();
    await sleep(3000);
    const heard = await stop();
    return { lengths: sayings(heard).map(([first, last]) => (last - first) / 1000), heard };
  };
  const isOnce = ({ lengths }, file) => {
    assert.equal(lengths.length, 1, `heard ${JSON.stringify(lengths)}`);
    assert.ok(Math.abs(lengths[0] - seconds(file)) < 0.3, `${lengths[0]} s of ${file}, which has ${seconds(file)} s`);
  };
  const copies = join(program.home, 'kq/cache/bundled-soundpacks');
  const spoken = (event) => join(copies, readdirSync(copies)[0], 'speech/en', `${event}.wav`);

  await connect(main, 'Ada');
  // Opens a second window, which must not play each sound a second time.
  await ipc(main, 'app:open-settings-window', { page: 'sounds' });
  const settings = await program.page('settings');
  await sleep(8000); // long enough for the program to close the idle loudspeaker

  await t.test('somebody joins, after a long silence', async () => {
    await main.evaluate(() => {
      window.kq.on(({ channel }) => channel === 'connection:on-sound-event' && (window.told ??= Date.now()));
    });
    let delay = Infinity;
    for (let tries = 0; tries < 3 && delay >= 100; ++tries) {
      // Another program may have slowed the computer down, so the test tries three times.
      if (tries > 0) {
        await ipc(guest, 'connection:disconnect');
        await sleep(12_000);
        await main.evaluate(() => delete window.told);
      }
      const joins = await heardWhile(() => connect(guest, 'Bob'));
      isOnce(joins, spoken('user.joined.connect'));
      const told = (await main.evaluate(() => window.told)) - performance.timeOrigin;
      delay = joins.heard.start + sayings(joins.heard)[0][0] - told;
      t.diagnostic(`heard ${Math.round(delay)} ms after the page was told`);
    }
    assert.ok(delay < 100, `${delay} ms`);
  });

  await t.test('also while the sound is muted', async () => {
    isOnce(await heardWhile(() => ipc(main, 'voice:set-deafened', true)), spoken('sound.muted'));
    isOnce(await heardWhile(() => ipc(guest, 'connection:disconnect')), spoken('user.left.disconnect'));
  });

  await t.test('a pack from elsewhere, until it is deleted', async () => {
    const folder = join(program.home, 'Tones');
    mkdirSync(folder);
    const tone = join(folder, 'Sound.Activated.WAV');
    execFileSync('sox', ['-n', '-r', '44100', '-t', 'wav', tone, 'synth', '2', 'sine', '440', 'gain', '-10']);
    const { id } = await ipc(main, 'soundpack:import', { path: folder });
    await ipc(main, 'soundpack:set-active', { id });
    await sleep(300);
    isOnce(await heardWhile(() => ipc(main, 'voice:set-deafened', false)), tone);
    await ipc(main, 'soundpack:delete-imported', { id });
    await sleep(300);
    isOnce(await heardWhile(() => ipc(main, 'voice:set-muted', true)), spoken('microphone.muted'));
  });

  await t.test('a pack from the catalog, until it is deleted', async () => {
    const chosen = async () => (await ipc(main, 'soundpack:get-active')).id;
    await press(settings, 'Install: Tones');
    await settings.locator('.sound-pack ::-p-text(Tones)').click();
    await until('the choice', async () => (await chosen()) !== 'speech');
    await ipc(main, 'voice:set-deafened', true);
    await sleep(2000);
    const { lengths } = await heardWhile(() => ipc(main, 'voice:set-deafened', false));
    assert.ok(lengths.length === 1 && Math.abs(lengths[0] - 2) < 0.3, `heard ${lengths}`);
    await press(settings, 'Delete Tones');
    await settings.locator('.dialog ::-p-aria([name="Delete sound pack"][role="button"])').click();
    await until('the own pack', async () => (await chosen()) === 'speech');
    await sleep(300);
    isOnce(await heardWhile(() => ipc(main, 'voice:set-deafened', true)), spoken('sound.muted'));
  });
});
