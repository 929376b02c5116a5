// Creates a home folder with installed plugins.
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ipc } from './program.mjs';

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
