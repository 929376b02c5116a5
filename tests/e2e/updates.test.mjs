// An update replaces the program. The program refuses files that are not valid updates.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildFolder, hear, ipc, startProgram, until } from './program.mjs';
import { english, press, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

// A fake setup program, which writes its arguments to the home folder.
const setup = '#!/bin/sh\necho "$@" >"$HOME/ran"\nexec sleep 2\n';

// Packs an update in the format of the update service. `fill` writes the files.
function pack(fill) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-update-'));
  fill((name, text = setup) => writeFileSync(join(folder, name), text, { mode: 0o755 }), folder);
  const bytes = execFileSync('tar', ['-cz', '-C', folder, '.'], {
    maxBuffer: 1 << 28,
  });
  rmSync(folder, { recursive: true });
  return bytes;
}
const sha256 = (bytes) => createHash('sha256').update(bytes).digest('hex');
const offer = (bytes, more = {}) => ({
  platform: 'linux',
  arch: 'x64',
  version: { major: 4, minor: 9, patch: 0, timestamp: 1_796_600_000_000 },
  sha256: sha256(bytes),
  ...more,
});

// Starts the program with a fake update service. The service offers `offered`, and sends `archive` or calls `send` to
// answer.
async function startWithUpdates(t, env = {}) {
  const service = { offered: null, archive: Buffer.alloc(0), send: null };
  const { services } = await startServices(t, {
    '/api.php': (request, response) => {
      if (request.url.endsWith('type=update-info'))
        return response.end(JSON.stringify({ beta: [service.offered].flat() }));
      if (service.send) return service.send(response);
      response.writeHead(200, { 'Content-Length': service.archive.length }).end(service.archive);
    },
  });
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const work = join(home, 'tmp');
  mkdirSync(work);
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq', 'settings.json'), JSON.stringify({ services, view: { eventSounds: false } }));
  const program = await startProgram(t, {
    home,
    env: { ...english.env, TMPDIR: work, ...env },
  });
  const updateFolders = () => readdirSync(work).filter((name) => name.startsWith('talvori-kq-'));
  return { service, program, updateFolders, ran: join(home, 'ran') };
}

test('an update is found, fetched, verified and started, and the program makes room for it', async (t) => {
  const { service, program, updateFolders, ran } = await startWithUpdates(t);
  service.archive = pack((write) => (write('talvorikq-setup-4.9.0'), write('data', randomBytes(3_000_000))));
  const bytes = service.archive;
  service.offered = offer(bytes);
  let goOn;
  service.send = (response) => {
    response.writeHead(200, { 'Content-Length': bytes.length });
    let sent = bytes.length >> 2;
    response.write(bytes.subarray(0, sent));
    // The window shows the speed once it has seen pieces for a second. On a slow machine it sees the first one late.
    const more = setInterval(() => response.write(bytes.subarray(sent, (sent += 1000))), 300).unref();
    goOn = () => (clearInterval(more), response.end(bytes.subarray(sent)));
  };
  const main = await program.page('main');
  const server = await startServer(t);
  await ipc(main, 'connection:connect', {
    address: server.address,
    nickname: 'Mira',
  });
  await main.waitForSelector('.tree-row.self');
  await ipc(main, 'app:open-updater-window');
  const window = await program.page('updater');
  await shows(window, '.updater', 'Version 4.9.0 is available');
  const progress = await hear(main, 'updater:on-progress');
  await press(window, 'Install');
  await shows(window, '.updater', 'B/s');
  assert.match((await ipc(main, 'updater:install')).error, /schon ein Update/);
  assert.equal((await ipc(main, 'updater:refresh')).canUpdate, false);
  const told = (await progress()).map((each) => each.progress);
  assert.ok(told[0] === 0.05 && told.at(-1) > 0.2 && told.at(-1) < 0.5, String(told));
  assert.ok(!existsSync(ran));
  await ipc(main, 'app:hold-quit', { on: true }); // pages send this request while the user is writing something
  goOn();
  await shows(main, '.dialog', 'You are still connected');
  const quit = main.locator('.dialog ::-p-aria([name="Quit"][role="button"])');
  quit.click().catch(() => {}); // the page may end before it gets the answer
  assert.equal(await program.exit, 0);
  assert.equal(readFileSync(ran, 'utf8'), '/P /R /UPDATE\n');
  assert.equal(updateFolders().length, 1);
  const next = await startProgram(t, {
    home: program.home,
    env: { ...english.env, TMPDIR: join(program.home, 'tmp') },
  });
  await next.page('main');
  await until('the folder to go', () => updateFolders().length === 0);
});

test('a faulty update is reported, nothing of it runs, and the program stays', async (t) => {
  // The program is installed for all users, so the system asks for an administrator's password.
  const bin = mkdtempSync(join(tmpdir(), 'kq-bin-'));
  t.after(() => rmSync(bin, { recursive: true }));
  writeFileSync(join(bin, 'pkexec'), '#!/bin/sh\nsleep 1\nexit 126\n', {
    mode: 0o755,
  });
  mkdirSync(join(bin, 'libexec/talvori-kq'), { recursive: true });
  symlinkSync('/bin/true', join(bin, 'libexec/talvori-kq/install-update')); // has to belong to root
  const { service, program, updateFolders, ran } = await startWithUpdates(t, {
    APPIMAGE: join(bin, 'bin/talvori-kq'),
    PATH: `${bin}:${process.env.PATH}`,
  });
  const good = pack((write) => write('talvorikq-setup'));
  const cut = (response) => {
    response.writeHead(200, { 'Content-Length': good.length });
    response.write(good.subarray(0, 50), () => response.destroy());
  };
  const main = await program.page('main');
  const packed = (fill) => {
    const archive = pack(fill);
    return { archive, offered: offer(archive) };
  };
  for (const [what, faults, error] of [
    ['for another system', { offered: offer(good, { platform: 'win32' }) }, /^Kein Update/],
    ['without a checksum', { offered: offer(good, { sha256: undefined }) }, /keine SHA-256-Prüfsumme/],
    [
      'changed on the way',
      {
        archive: packed((write) => write('talvorikq-setup', `${setup}#`)).archive,
      },
      /stimmt nicht/,
    ],
    ['cut off', { send: cut }, /^Download unvollständig \(50\/\d+ Bytes\)/],
    ['gone', { send: (response) => response.writeHead(404).end() }, /^Update-Download HTTP 404 Not Found/],
    ['no archive', { archive: Buffer.from(setup), offered: offer(Buffer.from(setup)) }, /^Die Datei ist beschädigt/],
    [
      'half an archive',
      { archive: good.subarray(0, 90), offered: offer(good.subarray(0, 90)) },
      /^Die Datei ist beschädigt/,
    ],
    [
      'a setup that leads elsewhere',
      packed((_, folder) => symlinkSync('/bin/sh', join(folder, 'talvorikq-setup'))),
      /Unerlaubtes/,
    ],
    ['two setups', packed((write) => (write('talvorikq-setup'), write('talvorikq-setup-2'))), /mehrere Setups/],
    ['declined by the user', {}, /Administratorrechte .* nicht erteilt/],
  ]) {
    Object.assign(service, { archive: good, offered: offer(good), send: null }, faults);
    assert.match((await ipc(main, 'updater:install')).error, error, what);
    assert.ok(!existsSync(ran), what);
    assert.deepEqual(updateFolders(), [], what);
  }
  // A newer build of the same version is an update, too.
  const [major, minor, patch] = (await ipc(main, 'app:get-version')).version.split('.').map(Number);
  service.offered = offer(good, { version: { major, minor, patch, timestamp: 2_000_000_000_000 } });
  await ipc(main, 'app:open-updater-window');
  const window = await program.page('updater');
  await press(window, 'Install');
  await shows(window, '.updater', 'Nothing was installed: the administrator’s rights were not granted.');
  assert.equal(program.child.exitCode, null);
});

test('an update asks about an unsent message, and a user who stays reads how the update ended', async (t) => {
  const bin = mkdtempSync(join(tmpdir(), 'kq-bin-'));
  t.after(() => rmSync(bin, { recursive: true }));
  mkdirSync(join(bin, 'bin'));
  mkdirSync(join(bin, 'libexec/talvori-kq'), { recursive: true });
  const script = (name, text) => writeFileSync(join(bin, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  symlinkSync('/bin/true', join(bin, 'libexec/talvori-kq/install-update')); // has to belong to root
  script('bin/talvori-kq', `exec ${buildFolder}talvori-kq "$@"`);
  // Shortens the helper script's timeout of 90 s, but the question stays until the test has answered.
  script('timeout', `while [ -e ${bin}/password ]; do sleep 0.1; done; shift; exec /usr/bin/timeout 1 "$@"`);
  script('pkexec', `until [ -e ${bin}/password ]; do sleep 0.1; done; echo begin; [ -e ${bin}/room ] || echo No room >&2`);
  const { service, program } = await startWithUpdates(t, {
    APPIMAGE: join(bin, 'bin/talvori-kq'),
    PATH: `${bin}:${process.env.PATH}`,
  });
  service.archive = pack((put) => put('talvorikq-setup'));
  service.offered = offer(service.archive);
  const main = await program.page('main');
  const server = await startServer(t);
  await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await main.waitForSelector('.tree-row.self');
  await ipc(main, 'app:open-updater-window');
  const window = await program.page('updater');
  await press(window, 'Install');
  await shows(window, '.updater', 'The system may ask for your password');
  await write(main, 'Message to Lobby', 'half a sentence');
  await until('the message', async () => (await ipc(main, 'connection:get-losses', {})).hasDraft);
  writeFileSync(join(bin, 'password'), '');
  const isAsked = async () => {
    await shows(main, '.dialog', 'For the update, Talvori KQ has to close.');
    await shows(main, '.dialog', 'has not been sent');
  };
  await isAsked();
  await main.keyboard.type(' \n'); // the user is still typing a message, and these keys must not answer the question
  await isAsked();
  rmSync(join(bin, 'password'));
  await shows(window, '.updater', 'No room');
  await until('the question to go', () => main.evaluate(() => !document.querySelector('.dialog')));

  for (const name of ['room', 'password']) writeFileSync(join(bin, name), '');
  await press(window, 'Install');
  await isAsked();
  await press(main, 'Cancel');
  rmSync(join(bin, 'password'));
  await shows(window, '.updater', 'Talvori KQ was updated. Restart it');
  assert.equal(program.child.exitCode, null);
});
