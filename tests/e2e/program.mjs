// Starts the real program for a test, in folders of its own, and reaches its pages.
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

// The frontend's packages serve here too; the release build has installed them.
const puppeteer = createRequire(new URL('../../ui/package.json', import.meta.url))('puppeteer-core');

export const buildFolder = fileURLToPath(new URL('../../build/release/', import.meta.url));

const patienceWithMachine = 60_000;

// The value that `look` finds (anything but undefined, null and false); asks again until it is there. A slow or busy
// machine may need several times as long as others: a shorter patience is only for what would come by itself later.
export async function until(what, look, patience = patienceWithMachine) {
  for (const end = Date.now() + patience; Date.now() < end; await sleep(30)) {
    const found = await look();
    if (found !== undefined && found !== null && found !== false) return found;
  }
  throw new Error(`waited in vain for ${what}`);
}

// Below those that the system hands out: another program would get it before this one listens there.
function freePort() {
  const port = 10_000 + Math.floor(Math.random() * 20_000);
  return new Promise((found) => {
    const server = createServer().once('error', () => found(freePort()));
    server.listen(port, '127.0.0.1', () => server.close(() => found(port)));
  });
}

// For a folder where a program that is just ending may still write.
export const removeFolder = (folder) =>
  until(`the end of ${folder}`, () => {
    try {
      rmSync(folder, { recursive: true, force: true });
      return true;
    } catch {
      return false;
    }
  });

// A key that goes down again at once counts as held, and nobody is as fast as a test.
function pressLikePeople({ keyboard }) {
  if (Object.hasOwn(keyboard, 'press')) return;
  const press = keyboard.press.bind(keyboard);
  let last;
  keyboard.press = async (key, options) => {
    if (key === last) await sleep(100);
    last = key;
    await press(key, options);
  };
}

// `test` is the context of a node test: the program ends with it. `env` adds to the environment; `home` is that
// of a program that has ended, for one that remembers what was done there. Events are silent unless `eventSounds` says
// otherwise: most who listen want to hear people. `services` are the addresses of those that the program has.
export async function startProgram(
  test,
  { args = [], env = {}, home = mkdtempSync(join(tmpdir(), 'kq-e2e-')), eventSounds = false, services } = {},
) {
  mkdirSync(join(home, 'run'), { mode: 0o700, recursive: true });
  const settings = join(home, 'kq', 'settings.json');
  if (!eventSounds && !existsSync(settings)) {
    mkdirSync(join(home, 'kq'), { recursive: true });
    writeFileSync(settings, JSON.stringify({ services, view: { eventSounds, activityExplained: true } }));
  }
  const port = await freePort();
  const environment = {
    ...process.env,
    HOME: home,
    XDG_RUNTIME_DIR: join(home, 'run'),
    XDG_DATA_HOME: join(home, 'data'),
    XDG_CONFIG_HOME: join(home, 'config'),
    TALVORI_KQ_DATA: join(home, 'kq'),
    TALVORI_KQ_LOG: 'info',
    LANG: 'C.UTF-8', // whatever language the system speaks
    LC_ALL: '',
    LC_MESSAGES: '',
    LANGUAGE: '',
    QTWEBENGINE_DISABLE_SANDBOX: '1',
    ...env,
  };
  const run = (more, debugging) => {
    const child = spawn(join(buildFolder, 'talvori-kq'), more, { env: { ...environment, ...debugging } });
    const start = { child, output: '', exit: once(child, 'exit').then(([code, signal]) => code ?? signal) };
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (start.output += text));
    return start;
  };
  const first = run(args, { QTWEBENGINE_REMOTE_DEBUGGING: `127.0.0.1:${port}` });
  let browser;
  test.after(async () => {
    await browser?.disconnect();
    if (first.child.exitCode === null) first.child.kill('SIGKILL');
    await first.exit;
    await removeFolder(home);
  });
  browser = await until('the program', () =>
    puppeteer
      .connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null, networkEnabled: false, protocolTimeout: 60_000 })
      .catch(() => undefined),
  );

  const pageWhere = (what, matches) =>
    until(what, async () => {
      for (const page of await browser.pages())
        if (await matches(page).catch(() => false)) {
          page.setDefaultTimeout(patienceWithMachine);
          pressLikePeople(page);
          return page;
        }
    });
  // The windows on the screen, as the window manager knows them; it fails to list them while one is going.
  const windows = () =>
    [...spawnSync('wmctrl', ['-lpG'], { encoding: 'utf8' }).stdout.matchAll(/^(\S+) +\S+ +(\d+) +\S+ +\S+ +(\d+) +(\d+) +\S+ (.*)$/gm)]
      .filter(([, , process]) => Number(process) === first.child.pid)
      .map(([, id, , width, height, title]) => ({ id, title, width: Number(width), height: Number(height) }));
  const window = (title) => until(`a window "${title}"`, () => windows().find((each) => each.title === title));
  return {
    home,
    browser,
    child: first.child,
    exit: first.exit, // the exit code
    get output() {
      return first.output;
    },
    // The page of the window with this label; waits until it is there.
    page: (label) =>
      pageWhere(`window ${label}`, (page) => page.evaluate((name) => window.kq?.label === name, label)),
    pageAt: (address) => pageWhere(address, async (page) => page.url().startsWith(address)),
    windows,
    window,
    // Like a click on the window's close button.
    closeWindow: async (title) => void execFileSync('wmctrl', ['-ic', (await window(title)).id]),
    startAgain: (...more) => run(more).exit, // with the same folders; gives the exit code
  };
}

// In a page: calls a channel, and gives the answer or {error: text}.
export const ipc = (page, channel, payload = null) =>
  page.evaluate((...call) => window.kq.ipc(...call).catch((error) => ({ error: error.message })), channel, payload);

// The same for a command to the desktop: shell(page, 'window|title').
export const shell = (page, command, args = {}) =>
  page.evaluate(
    (...call) => window.kq.shell(...call).catch((error) => ({ error: error.message })),
    `plugin:${command}`,
    args,
  );

// From now on a page notes the events of a channel; the function gives the first argument of each so far.
export async function hear(page, channel) {
  const heard = await page.evaluateHandle((wanted) => {
    const list = [];
    window.kq.on(({ channel, args }) => channel === wanted && list.push(args[0]));
    return list;
  }, channel);
  return () => heard.jsonValue();
}
