import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

// Replaces the system's `xdg-open`, and records the links that it gets.
export function systemOpener(t) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-opener-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const [notes, environment] = [join(folder, 'opened'), join(folder, 'environment')];
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nenv >'${environment}'\necho "$1" >>'${notes}'\n`, { mode: 0o755 });
  return {
    env: { PATH: `${folder}:${process.env.PATH}` },
    opened: () => (existsSync(notes) ? readFileSync(notes, 'utf8').split('\n').filter(Boolean) : []),
    variable: (name) => new RegExp(`^${name}=(.*)`, 'm').exec(readFileSync(environment, 'utf8'))?.[1] ?? '',
  };
}
