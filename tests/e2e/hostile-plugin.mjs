// Starts a program with a hostile plugin, which tries the forbidden actions that a test chooses.
import assert from 'node:assert/strict';
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { startPerson } from './people.mjs';
import { ipc } from './program.mjs';

const samples = fileURLToPath(new URL('../plugins/', import.meta.url));

export async function startHostilePlugin(t) {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const folder = join(home, 'kq', 'plugins', 'hostile');
  cpSync(join(samples, 'hostile'), folder, { recursive: true });
  const mira = await startPerson(t, 'Mira', { home });
  const main = mira.page;
  const entry = async () => (await ipc(main, 'plugins:list')).find(({ id }) => id === 'hostile');
  const [{ running }] = await ipc(main, 'plugins:enable', 'hostile');
  assert.equal(running, true);
  const tries = async (attempt, wish) => {
    writeFileSync(join(folder, 'wish.json'), JSON.stringify({ attempt, ...wish }));
    rmSync(join(folder, 'report.json'), { force: true });
    return ipc(main, 'plugins:open-ui', 'hostile');
  };
  const report = () => JSON.parse(readFileSync(join(folder, 'report.json'), 'utf8'));
  return { home, folder, mira, main, entry, tries, report };
}
