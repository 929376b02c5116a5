// Starts the real program for a test with a home folder of its own, and gives access to its pages.
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

// Loads Puppeteer from the frontend's `node_modules`. The release build has installed it there.
const puppeteer = createRequire(new URL('../../ui/package.json', import.meta.url))('puppeteer-core');

export const buildFolder = fileURLToPath(new URL('../../build/release/', import.meta.url));

const patienceWithMachine = 60_000;

// Calls `look` until its result is not undefined, null or false, and returns that result. The default timeout is
// long, since a slow or busy machine may need much more time than others. Pass a shorter `patience` only if the test
// checks speed.
export async function until(what, look, patience = patienceWithMachine) {
  for (const end = Date.now() + patience; Date.now() < end; await sleep(30)) {
    const found = await look();
    if (found !== undefined && found !== null && found !== false) return found;
  }
  throw new Error(`waited in vain for ${what}`);
}

// Finds a free port outside the range from which the system takes ports for outgoing connections. Another program
// could otherwise take the port first. Nor does another test get the same port before the program uses it: until this
// test file ends, it keeps the UDP port with the same number.
export function freePort() {
  const port = 10_000 + Math.floor(Math.random() * 20_000);
  return new Promise((found) => {
    const tryAgain = () => found(freePort());
    const mark = createSocket('udp4').once('error', tryAgain).unref();
    mark.bind(port, '127.0.0.1', () => {
      const server = createServer().once('error', tryAgain);
      server.listen(port, '127.0.0.1', () => server.close(() => found(port)));
    });
  });
}

// Deletes a folder. Tries again while a program that is ending still writes into it.
export const removeFolder = (folder) =>
  until(`the end of ${folder}`, () => {
    try {
      rmSync(folder, { recursive: true, force: true });
      return true;
    } catch {
      return false;
    }
  });

// If a key is pressed again within a moment, the program thinks that the user holds it. Tests are faster than users,
// so this function adds a pause.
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

// Starts the program for a node test, and ends it after the test. The options are:
// `env`: additional environment variables
// `home`: the home folder of an earlier program, to start with its data
// `eventSounds`: whether the program plays event sounds. Most tests that record sound want to hear only people.
// `services`: the addresses of the maker's services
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
    LANG: 'C.UTF-8', // the same language on every system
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
  // The program's windows, as the window manager lists them. The list can fail while a window closes.
  const windows = () =>
    [...spawnSync('wmctrl', ['-lpG'], { encoding: 'utf8' }).stdout.matchAll(/^(\S+) +\S+ +(\d+) +\S+ +\S+ +(\d+) +(\d+) +\S+ (.*)$/gm)]
      .filter(([, , process]) => Number(process) === first.child.pid)
      .map(([, id, , width, height, title]) => ({ id, title, width: Number(width), height: Number(height) }));
  const window = (title) => until(`a window "${title}"`, () => windows().find((each) => each.title === title));
  return {
    home,
    browser,
    child: first.child,
    exit: first.exit, // a promise of the exit code
    get output() {
      return first.output;
    },
    // Waits for the window with this label and returns its page.
    page: (label) =>
      pageWhere(`window ${label}`, (page) => page.evaluate((name) => window.kq?.label === name, label)),
    pageAt: (address) => pageWhere(address, async (page) => page.url().startsWith(address)),
    windows,
    window,
    // Closes a window, like a click on its close button.
    closeWindow: async (title) => void execFileSync('wmctrl', ['-ic', (await window(title)).id]),
    // starts the program again with the same folders, and returns a promise of the exit code
    startAgain: (...more) => run(more).exit,
  };
}

// Sends a request from a page. Returns the answer or {error: text}.
export const ipc = (page, channel, payload = null) =>
  page.evaluate((...call) => window.kq.ipc(...call).catch((error) => ({ error: error.message })), channel, payload);

// Sends a command to the desktop from a page: shell(page, 'window|title'). Returns the answer or {error: text}.
export const shell = (page, command, args = {}) =>
  page.evaluate(
    (...call) => window.kq.shell(...call).catch((error) => ({ error: error.message })),
    `plugin:${command}`,
    args,
  );

// Records the events with this name (`channel`) that a page receives from now on. Returns a function that returns the
// first argument of each recorded event.
export async function hear(page, channel) {
  const heard = await page.evaluateHandle((wanted) => {
    const list = [];
    window.kq.on(({ channel, args }) => channel === wanted && list.push(args[0]));
    return list;
  }, channel);
  return () => heard.jsonValue();
}
