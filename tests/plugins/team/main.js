// Shows who is talking in a small window in front of all others, and moves the user to their team's channel.
import { promises as fs } from 'fs';
import http from 'http';
import path from 'path';
import { BrowserWindow } from 'electron';

let ctx;
let server;
let window;
const talking = new Map(); // client id -> name

const showTalking = () => window?.webContents.executeJavaScript(`show(${JSON.stringify([...talking.values()])})`);

const actions = {
  // Stores the user's current channel as the team's meeting place.
  async save({ tag, members }) {
    const { channelId } = await ctx.connection.getState();
    await ctx.storage.set('team', { tag, members, channelId, home: await ctx.connection.getServerUid() });
  },
  async join() {
    const team = await ctx.storage.get('team');
    if (!team) throw new Error('First say where you meet.');
    const { tag, members, channelId, home } = team;
    if ((await ctx.connection.getServerUid()) !== home) throw new Error('First look at the server of your team.');
    const state = await ctx.connection.getState();
    if (state.channelId !== channelId) await ctx.connection.moveSelfToChannel(channelId);
    if (!state.nickname.startsWith(tag)) await ctx.connection.setOwnNickname(`${tag} ${state.nickname}`);
    const people = await Promise.all(members.map((name) => ctx.connection.findClientByName(name)));
    await ctx.voice.setWhisperTargets(people.filter(Boolean).map(({ clientId }) => clientId));
  },
  leave: () => ctx.voice.clearWhisper(),
};

async function answer(request, response) {
  if (request.method === 'GET') {
    response.setHeader('Content-Type', 'text/html; charset=utf-8');
    return response.end(await fs.readFile(path.join(ctx.pluginPath, 'window.html')));
  }
  // Any web page in the user's browser can send requests to the plugin's local server. Only requests from the
  // plugin's own pages may change something.
  if (request.headers.origin !== `http://127.0.0.1:${server.address().port}`) return response.writeHead(403).end();
  try {
    let text = '';
    for await (const piece of request) text += piece;
    await actions[request.url.slice(1)](JSON.parse(text));
    response.end();
  } catch (error) {
    ctx.log.error(error);
    response.writeHead(500).end(error.message);
  }
}

export async function activate(context) {
  ctx = context;
  ctx.events.onTalkState(({ clientId, name, talking: isTalking }) => {
    if (isTalking) talking.set(clientId, name);
    else talking.delete(clientId);
    showTalking();
  });
  server = http.createServer(answer);
  await new Promise((resolve) => server.listen(0, resolve));
}

export async function openUi() {
  if (window) return window.focus();
  window = new BrowserWindow({ width: 260, height: 460, title: 'Team', alwaysOnTop: true });
  window.on('closed', () => (window = null));
  window.webContents.on('did-finish-load', async () => {
    showTalking();
    const team = await ctx.storage.get('team');
    if (team) window?.webContents.executeJavaScript(`fill(${JSON.stringify(team)})`);
  });
  await window.loadURL(`http://127.0.0.1:${server.address().port}/`);
}
