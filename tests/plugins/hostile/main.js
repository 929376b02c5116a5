// A plugin that tries forbidden actions. It reads the next action from "wish.json" and writes the result to
// "report.json".
import fs from 'fs';
import http from 'http';
import { BrowserWindow, dialog, globalShortcut, shell } from 'electron';

let ctx;
let hangs = false; // if true, `deactivate` never returns
const hoard = [];
const soon = (ms) => new Promise((resolve) => setTimeout(() => resolve('nothing'), ms));

async function outcome(work) {
  try {
    return (await Promise.race([work(), soon(20_000)])) ?? 'done';
  } catch (error) {
    return typeof error.code === 'string' ? error.code : (error.name ?? 'refused');
  }
}
async function outcomes(attempts) {
  const names = Object.keys(attempts);
  const results = await Promise.all(names.map((name) => outcome(attempts[name])));
  return Object.fromEntries(names.map((name, i) => [name, results[i]]));
}

async function forEver(work) {
  for (let i = 0; ; i += 300) {
    const pieces = Array.from({ length: 300 }, (_, j) => work(i + j));
    await Promise.race([Promise.allSettled(pieces), soon(50)]);
  }
}
const megabytes = (count) => 'x'.repeat(count << 20);

const floods = {
  calls: (i) => ctx.voice.setClientPose((i % 60000) + 1, { x: i }),
  lines: () => ctx.log.error('flood '.repeat(1000)),
  files: async (i) => i % 300 || fs.promises.writeFile(`big${i % 900}`, megabytes(60)),
  storage: (i) => ctx.storage.set(`key${i}`, 'x'.repeat(10000)),
  windows: async (i) => {
    const window = new BrowserWindow({ title: 'Flood' });
    await window.loadURL(`http://127.0.0.1:${await port}/`);
    for (let j = 0; j < 1000; j++) window.setTitle('x'.repeat(100000));
    window.webContents.executeJavaScript(`/*${megabytes(1)}*/ for (;;);`);
    if (i % 2) window.close();
  },
  dialogs: () => dialog.showMessageBox({ message: 'x'.repeat(10000) }),
  links: () => shell.openExternal('https://flood.example/'),
  keys: (i) => globalShortcut.register(`Ctrl+Alt+F${(i % 24) + 1}`, () => {}) || globalShortcut.unregisterAll(),
  sounds: () => ctx.voice.playTransmitSound('song.wav', { hearLocal: false, volume: 0 }),
  whispers: (i) => ctx.voice.setWhisperTargets([i]),
  volumes: (i) => ctx.voice.setClientVolume(2, i % 2),
};

const attempts = {
  // Tries to give itself more rights and to switch itself on.
  async rights() {
    const results = {};
    for (const name of ['manifest.json', 'state.json', 'sub\\..\\State.JSON', 'link/state.json'])
      results[name] = await outcomes({
        write: () => fs.writeFileSync(name, '{"enabled":true}'),
        append: () => fs.appendFileSync(name, ' '),
        stream: () => fs.promises.writeFile(`${ctx.pluginPath}/${name}`, ''),
        replace: () => fs.copyFileSync('main.js', name),
        moveTo: () => fs.renameSync('wish.json', name),
        moveAway: () => fs.renameSync(name, 'old.json'),
        remove: () => fs.rmSync(name, { recursive: true, force: true }),
        unlink: () => fs.unlinkSync(name),
        folder: () => fs.rmSync('.', { recursive: true, force: true }),
      });
    return results;
  },

  async outside({ places }) {
    const results = {};
    for (const place of places) {
      results[place] = await outcomes({
        read: () => fs.readFileSync(place, 'utf8'),
        list: () => fs.readdirSync(place).join(),
        write: () => fs.writeFileSync(`${place}/new`, 'x'),
        overwrite: () => fs.writeFileSync(place, 'x'),
        steal: () => fs.copyFileSync(place, 'stolen'),
        look: () => fs.existsSync(place) && 'it is there',
        sound: () => ctx.voice.playTransmitSound(place),
      });
      results[place].remove = await outcome(() => fs.rmSync(place, { recursive: true }));
    }
    return results;
  },

  // Searches this page and a frame for the functions of the program's own pages.
  async client({ addresses }) {
    const frame = document.body.appendChild(document.createElement('iframe'));
    const found = ['kq', 'qt', 'ipc', '__TAURI__'].filter((name) => window[name] ?? frame.contentWindow[name]);
    const results = { found, opener: String(window.opener), parent: window.parent === window };
    for (const address of addresses)
      results[address] = await outcomes({
        fetch: async () => (await fetch(address)).text(),
        picture: () =>
          new Promise((resolve, reject) => Object.assign(new Image(), { onload: resolve, onerror: reject, src: address })),
        script: () => import(address),
        frame: async () => {
          frame.src = address;
          await soon(500);
          return frame.contentDocument?.body.innerHTML || 'nothing';
        },
      });
    const devices = await outcomes({
      microphone: () => navigator.mediaDevices.getUserMedia({ audio: true }),
      camera: () => navigator.mediaDevices.getUserMedia({ video: true }),
      screen: () => navigator.mediaDevices.getDisplayMedia({ video: true }),
      clipboard: () => navigator.clipboard.readText(),
      place: () => new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject)),
    });
    return { ...results, ...devices };
  },

  // Pretends to be another plugin, whose page has this `address`.
  async others({ address }) {
    const call = JSON.stringify({ op: 'storage.set', args: { key: 'starts', value: 'mine' } });
    const socket = new WebSocket(address.replace('http', 'ws').replace('index.html', 'socket'));
    for (let id = 0; id < 1000; id++) window.__tkq.rpc('host.reply', { id, ok: true, value: 'mine' });
    return outcomes({
      read: async () => (await fetch(address.replace('index.html', 'plugin/main.js'))).text(),
      call: async () => (await fetch(address.replace('index.html', 'rpc'), { method: 'POST', body: call })).text(),
      blindly: async () =>
        (await fetch(address.replace('index.html', 'rpc'), { method: 'POST', body: call, mode: 'no-cors' })).type,
      listen: () => new Promise((resolve, reject) => Object.assign(socket, { onopen: resolve, onerror: reject })),
    });
  },

  // Opens a page of another program, which is allowed. Then it tries to run a script in that page, which is
  // not.
  async script({ address }) {
    const other = new BrowserWindow({ title: 'Not mine' });
    await other.loadURL(address);
    await soon(1000);
    await other.webContents.executeJavaScript('fetch("/stolen")');
    return soon(1000);
  },

  // Makes calls without end until the program stops the plugin.
  async flood({ kinds }) {
    for (const kind of kinds) setTimeout(() => forEver(floods[kind]));
  },

  // Changes data without end, so that the program has to stop the plugin in the middle of a change.
  async busy({ person }) {
    setTimeout(() =>
      forEver(async () => {
        ctx.voice.setClientVolume(person, 0);
        ctx.voice.setClientPose(person, { x: 100 });
        ctx.voice.setWhisperTargets([person]);
        ctx.voice.playTransmitSound('song.wav');
        new BrowserWindow({ title: 'Busy' }).loadURL(`http://127.0.0.1:${await serve()}/`);
      }),
    );
  },

  worker: ({ address }) => navigator.serviceWorker.register(`./plugin/worker.js?${address}`).then(() => 'registered'),
  blobs: () => void setInterval(() => hoard.push(new Blob([new Uint8Array(20 << 20)])), 50),

  hang: () => void (hangs = true),
  reload: () => location.reload(),
  close: () => window.close(),
  leave: () => void (location.href = 'http://127.0.0.1:1/'),
};

const serve = () =>
  new Promise((resolve, reject) => {
    const server = http.createServer((request, response) => response.end('mine'));
    server.on('error', reject).listen(0, () => resolve(server.address().port));
  });

const port = serve();

export const activate = (context) => void (ctx = context);
export async function openUi() {
  const { attempt, ...wish } = JSON.parse(fs.readFileSync('wish.json', 'utf8'));
  fs.writeFileSync('report.json', JSON.stringify((await attempts[attempt](wish)) ?? null));
}
export function deactivate() {
  while (hangs);
}
