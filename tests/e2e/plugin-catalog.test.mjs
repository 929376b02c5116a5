// A plugin from the catalog: found, installed, updated and deleted.
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram, until } from './program.mjs';
import { english, press } from './reading.mjs';
import { startServices, zipOf } from './services.mjs';

const soundboard = new URL('../plugins/soundboard', import.meta.url).pathname;

test('a plugin is found, installed, agreed to, updated and deleted', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const offer = (version) => {
    const folder = join(home, version);
    cpSync(soundboard, folder, { recursive: true });
    const manifest = JSON.parse(readFileSync(join(soundboard, 'manifest.json'), 'utf8'));
    writeFileSync(join(folder, 'manifest.json'), JSON.stringify({ ...manifest, version }));
    const archive = zipOf(folder);
    catalog.answers['/soundboard'] = (_, response) => response.setHeader('ETag', version).end(archive);
  };
  const catalog = await startServices(t);
  catalog.answers['/api/packs.php'] = {
    ok: true,
    items: ['Soundboard', 'Dice'].map((name, at) => ({ id: 7 + at, type: 'plugin', name, download_url: `${catalog.address}/soundboard` })),
  };
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq/settings.json'), JSON.stringify({ services: catalog.services }));
  const program = await startProgram(t, { ...english, home });
  const main = await program.page('main');
  const plugin = async () => (await ipc(main, 'plugins:list'))[0];
  const folder = join(home, 'kq/plugins/soundboard');
  await ipc(main, 'app:open-settings-window', { page: 'plugins' });
  const settings = await program.page('settings');
  const pressKey = async (name) => {
    await (await settings.waitForSelector(`::-p-aria([name="${name}"][role="button"])`)).focus();
    await sleep(100); // without the pause, the program would take the next key press for a held key
    await settings.keyboard.press('Enter');
  };

  offer('1.1');
  await press(settings, 'Install: Soundboard');
  await until('the plugin', async () => (await plugin())?.version === '1.1');
  assert.equal((await plugin()).enabled, false);
  await settings.waitForSelector('[aria-label="Installed: Soundboard"]:disabled');
  await settings.locator('.plugin .switch').click();
  await press(settings, 'Turn on');
  await until('the start', async () => (await plugin()).running && !(await plugin()).starting);

  writeFileSync(join(folder, 'storage.json'), '{"mine":true}');
  offer('1.2');
  await settings.click('#tab-sounds');
  await settings.waitForSelector('#packs-title');
  await settings.click('#tab-plugins');
  await pressKey('Update: Soundboard');
  await until('the new version', async () => {
    const { version, running, starting } = (await plugin()) ?? {};
    return version === '1.2' && running && !starting;
  });
  assert.equal(JSON.parse(readFileSync(join(folder, 'storage.json'), 'utf8')).mine, true);

  await settings.waitForSelector('[aria-label="Installed: Soundboard"]:disabled');

  // Another plugin in the catalog has the same id. It replaces the installed plugin, and gets its stored data, only
  // if the user agrees.
  await press(settings, 'Install: Dice');
  await press(settings, 'Cancel');
  await settings.waitForSelector('[aria-label="Install: Dice"]:enabled');
  assert.deepEqual([(await plugin()).catalogId, (await plugin()).enabled], ['7', true]);
  await press(settings, 'Install: Dice');
  await press(settings, 'Replace');
  await until('the other one', async () => (await plugin()).catalogId === '8');
  assert.equal((await plugin()).enabled, false);

  await pressKey('Delete: Soundboard');
  await pressKey('Delete');
  await until('the end', async () => (await plugin()) === undefined);
  assert.equal(existsSync(folder), false);
  await settings.waitForSelector('[aria-label="Install: Soundboard"]:enabled');
  await until('the keys to go on', () => settings.evaluate(() => document.activeElement.matches('[aria-label^="Install: "]')));
});
