// A plugin that plays sounds to everybody in the channel.
import { promises as fs } from 'fs';
import http from 'http';
import path from 'path';
import { BrowserWindow, dialog, globalShortcut } from 'electron';

const types = { '.html': 'text/html; charset=utf-8', '.js': 'text/javascript; charset=utf-8' };

let ctx;
let server;
let window;
let sounds = []; // names of files in the folder "sounds"

const fileOf = (name) => path.join(ctx.pluginPath, 'sounds', name);

async function play(number) {
  if (sounds[number]) await ctx.voice.playTransmitSound(fileOf(sounds[number]), { volume: 0.7 });
}

async function add() {
  const { filePaths } = await dialog.showOpenDialog({
    title: 'Add sounds',
    filters: [{ name: 'Sounds', extensions: ['wav'] }],
    properties: ['openFile', 'multiSelections'],
  });
  // The plugin may read the chosen files only until it ends, so it copies them into its own folder.
  for (const file of filePaths) {
    const name = path.basename(file);
    await fs.copyFile(file, fileOf(name));
    if (!sounds.includes(name)) sounds.push(name);
  }
  await ctx.storage.set('sounds', sounds);
}

// Sends a file, but only from the folder "ui".
async function sendFile(name, response) {
  const folder = path.join(ctx.pluginPath, 'ui');
  const file = path.join(folder, name);
  if (!file.startsWith(folder + path.sep)) return response.writeHead(403).end();
  try {
    const bytes = await fs.readFile(file);
    response.writeHead(200, { 'Content-Type': types[path.extname(file)] }).end(bytes);
  } catch {
    response.writeHead(404).end();
  }
}

async function answer(request, response) {
  const { pathname, searchParams } = new URL(request.url, 'http://localhost');
  if (request.method === 'GET') return sendFile(pathname === '/' ? 'index.html' : pathname, response);
  // Any web page in the user's browser can send requests to the plugin's local server. Only requests from the
  // plugin's own pages may change something.
  if (request.headers.origin !== `http://127.0.0.1:${server.address().port}`) return response.writeHead(403).end();
  if (pathname === '/add') await add();
  if (pathname === '/play') await play(Number(searchParams.get('number')));
  response.end(JSON.stringify(sounds));
}

export async function activate(context) {
  ctx = context;
  sounds = (await ctx.storage.get('sounds')) ?? [];
  await fs.mkdir(fileOf(''), { recursive: true });
  for (let key = 1; key <= 9; key++) globalShortcut.register(`Ctrl+Alt+${key}`, () => play(key - 1));
  server = http.createServer(answer);
  await new Promise((resolve) => server.listen(0, resolve));
}

export async function openUi() {
  if (window) return window.focus();
  window = new BrowserWindow({ width: 360, height: 480, title: 'Soundboard' });
  window.on('closed', () => (window = null));
  await window.loadURL(`http://127.0.0.1:${server.address().port}/`);
}
