// Creates a home folder with installed plugins.
import { cpSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { freePort, ipc } from './program.mjs';

export function homeWith(plugins) {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  for (const [id, { script, ...manifest }] of Object.entries(plugins)) {
    const folder = join(home, 'kq', 'plugins', id);
    mkdirSync(folder, { recursive: true });
    const whole = { id, name: id, version: '1.0', permissions: [], entry: 'main.js', ...manifest };
    writeFileSync(join(folder, 'manifest.json'), JSON.stringify(whole));
    writeFileSync(join(folder, 'main.js'), script);
  }
  return home;
}

export const entry = async (page, id) => (await ipc(page, 'plugins:list')).find((plugin) => plugin.id === id);

// Installs the sample plugin for games. Returns the address to which the game sends its positions. It has a port of its
// own, since several tests may run at the same time.
export async function installGame(home) {
  const folder = join(home, 'kq', 'plugins', 'game');
  cpSync(fileURLToPath(new URL('../plugins/game', import.meta.url)), folder, { recursive: true });
  const [script, port] = [join(folder, 'main.js'), await freePort()];
  writeFileSync(script, readFileSync(script, 'utf8').replace('port = 47800', `port = ${port}`));
  return `http://127.0.0.1:${port}/`;
}
