// Loads the plugin, hands it its context (`ctx`), and answers the program's calls.
import './shim/electron.js';
import './shim/http.js';

const { info, rpc, isSaving, uncaught } = window.__tkq;

const permissions = new Set(
  (Array.isArray(info.permissions) ? info.permissions : []).filter(
    (entry) => typeof entry === 'string' && entry.trim() !== '',
  ),
);
const importable = new Set(
  Object.keys(JSON.parse(document.querySelector('script[type=importmap]').textContent).imports),
);
const handlers = { talk: new Set(), mute: new Set(), connection: new Set() };
let pluginModule = null;

// ---- The plugin's context (`ctx`)

function requirePermission(permission) {
  if (!permissions.has(permission)) throw new Error(`Plugin ${info.id} missing permission: ${permission}`);
}

// Creates a function for the plugin's context (`ctx`). If the plugin lacks the permission for this function,
// a call fails at once, and nothing is sent to the program.
const guarded =
  (permission, op, toArgs = () => ({})) =>
  async (...parameters) => {
    requirePermission(permission);
    return (await rpc(op, toArgs(...parameters))) ?? undefined;
  };
// Like `guarded`, but if there is no result, the plugin gets null instead of undefined.
const guardedOrNull =
  (permission, op, toArgs) =>
  async (...parameters) => {
    requirePermission(permission);
    return rpc(op, toArgs(...parameters));
  };

const log = {
  info: (...values) => console.info(...values),
  warn: (...values) => console.warn(...values),
  error: (...values) => console.error(...values),
};

const subscriber = (kind) => (handler) => {
  requirePermission(`events.${kind}`);
  const set = handlers[kind];
  set.add(handler);
  if (set.size === 1) rpc('events.subscribe', { kind }).catch((error) => console.warn(error));
  return () => {
    if (set.delete(handler) && set.size === 0) rpc('events.unsubscribe', { kind }).catch(() => {});
  };
};

const ctx = Object.freeze({
  id: info.id,
  name: info.name,
  version: info.version,
  pluginPath: info.pluginPath,
  log,
  storage: {
    async get(key) {
      const stored = await rpc('storage.get', { key: String(key) });
      return stored.found ? stored.value : undefined;
    },
    async set(key, value) {
      const kept = value === undefined ? null : JSON.parse(JSON.stringify(value) ?? 'null');
      await rpc('storage.set', { key: String(key), value: kept });
    },
  },
  requirePermission,
  hasPermission: (permission) => permissions.has(permission),
  connection: {
    listConnections: guarded('connection.read', 'connection.list'),
    getState: guarded('connection.read', 'connection.state', (connectionId) => ({ connectionId })),
    getServerUid: guardedOrNull('connection.read', 'connection.serverUid', (connectionId) => ({
      connectionId,
    })),
    moveSelfToChannel: guarded('connection.move', 'connection.move', (channelId, password, connectionId) => ({
      channelId: typeof channelId === 'number' ? channelId : String(channelId),
      password,
      connectionId,
    })),
    setOwnNickname: guarded('connection.nickname', 'connection.nickname', (nickname, connectionId) => ({
      nickname: String(nickname),
      connectionId,
    })),
    findClientByName: guardedOrNull('connection.read', 'connection.findClient', (name, connectionId) => ({
      name: String(name),
      connectionId,
    })),
  },
  voice: {
    setClientVolume: guarded('voice.volume', 'voice.setClientVolume', (clientId, volume, connectionId) => ({
      clientId,
      volume: Number(volume),
      connectionId,
    })),
    setClientMuted: guarded('voice.volume', 'voice.setClientMuted', (clientId, muted, connectionId) => ({
      clientId,
      muted: Boolean(muted),
      connectionId,
    })),
    setSpatialEnabled: guarded('voice.spatial', 'voice.setSpatialEnabled', (enabled) => ({
      enabled: Boolean(enabled),
    })),
    setListenerPose: guarded('voice.spatial', 'voice.setListenerPose', (pose) => ({ pose })),
    setClientPose: guarded('voice.spatial', 'voice.setClientPose', (clientId, pose, connectionId) => ({
      clientId,
      pose,
      connectionId,
    })),
    clearClientPose: guarded('voice.spatial', 'voice.clearClientPose', (clientId, connectionId) => ({
      clientId,
      connectionId,
    })),
    resetSpatial: guarded('voice.spatial', 'voice.resetSpatial'),
    setWhisperTargets: guarded('voice.whisper', 'voice.setWhisperTargets', (clientIds) => ({
      clientIds: Array.isArray(clientIds) ? clientIds : [],
    })),
    clearWhisper: guarded('voice.whisper', 'voice.clearWhisper'),
    playSound: guarded('voice.sound', 'voice.playSound', (file, options) => ({
      file: String(file),
      options: options ?? {},
    })),
    stopSound: guarded('voice.sound', 'voice.stopSound', (handle) => ({ handle: String(handle) })),
    playTransmitSound: guarded('voice.sound', 'voice.playTransmitSound', (filePath, options) => ({
      ...options,
      filePath: String(filePath),
    })),
    stopTransmitSound: guarded('voice.sound', 'voice.stopTransmitSound'),
  },
  events: {
    onTalkState: subscriber('talk'),
    onMuteState: subscriber('mute'),
    onConnectionChange: subscriber('connection'),
  },
});

// ---- Calls from the program

const methods = {
  async activate() {
    const entry = new URL(info.entryUrl, location.href).href;
    const module = await import(entry).catch(async (error) => {
      throw (/imported module|module specifier/.test(error?.message) && (await missingImport(entry))) || error;
    });
    const plugin = typeof module.default?.activate === 'function' ? module.default : module;
    if (typeof plugin.activate !== 'function') throw new Error(`Plugin ${info.id} has no activate()`);
    await plugin.activate(ctx);
    pluginModule = plugin;
    return { hasOpenUi: typeof plugin.openUi === 'function' };
  },
  async deactivate() {
    await pluginModule?.deactivate?.();
    // Some plugins save files without waiting for the end. So wait for these files here: when `deactivate`
    // has returned, the program may replace the plugin's folder by a new version.
    const end = performance.now() + 2000;
    while (isSaving() && performance.now() < end) await new Promise((resolve) => setTimeout(resolve));
    return null;
  },
  ping: async () => null,
  async openUi() {
    if (typeof pluginModule?.openUi !== 'function') return { handled: false };
    await pluginModule.openUi();
    return { handled: true };
  },
  async http(args) {
    if (!window.__tkq.httpDispatch) throw new Error('http shim not loaded');
    return window.__tkq.httpDispatch(args);
  },
};

// After a failed import, finds the module that is missing and the script that imports it. The browser's error
// names only the plugin's entry script. If a package is missing, the error only explains how the paths of
// imports must begin.
async function missingImport(address, importer = '', seen = new Set()) {
  const nameOf = (script) => script.slice(script.indexOf('/plugin/') + 1);
  const cannotFind = (name, by) =>
    new Error(`Cannot find module '${name}'${by && `, imported by ${nameOf(by)}`}`);
  if (seen.has(address)) return null;
  seen.add(address);
  const response = await fetch(address);
  if (!response.ok) return cannotFind(nameOf(address), importer);
  const comments = /^\s*(\/\/.*|\/\*[^]*?\*\/)/gm; // removed, because comments may contain old imports
  const code = (await response.text()).replace(comments, '');
  for (const [, name] of code.matchAll(/\b(?:from|import)\s*["']([^"'\n]+)["']/g)) {
    const isPackage = name.startsWith('node:') || !/^\.{0,2}\/|:/.test(name);
    if (isPackage && !importable.has(name)) return cannotFind(name, address);
    const missing =
      /^\.{0,2}\//.test(name) && (await missingImport(new URL(name, address).href, address, seen));
    if (missing) return missing;
  }
  return null;
}

// The place in the plugin at which it has failed: "plugin/main.js:7:3".
async function placeOf(error) {
  const place = /[^\s(]*\/plugin\/[^\s)]+:\d+:\d+/.exec(error?.stack)?.[0];
  if (place || !(error instanceof SyntaxError)) return place;
  // A SyntaxError has no line number. So this loads the file again by a script element, because then the
  // `error` event has the line.
  const script = Object.assign(document.createElement('script'), { type: 'module', src: info.entryUrl });
  return new Promise((resolve) => {
    const tell = ({ filename, lineno, colno }) => resolve(filename && `${filename}:${lineno}:${colno}`);
    addEventListener('error', tell, { once: true });
    setTimeout(resolve, 500);
    document.body.append(script);
  });
}

async function wordsOf(error) {
  const text = error instanceof Error ? error.message || String(error) : String(error);
  const place = await placeOf(error);
  return place ? `${text} (${place})` : text;
}

async function outcome(method, args) {
  try {
    if (!Object.hasOwn(methods, method)) throw new Error(`Unbekannter Host-Aufruf: ${method}`);
    return { ok: true, value: (await methods[method](args)) ?? null };
  } catch (error) {
    log.error(error);
    return { ok: false, error: await wordsOf(error) };
  }
}

window.__tkqHost = {
  call(id, method, args) {
    Promise.resolve()
      .then(() => outcome(method, args))
      .then((answer) =>
        rpc('host.reply', { id, ...answer }).catch(({ message }) =>
          rpc('host.reply', { id, ok: false, error: message }),
        ),
      )
      .catch((error) => console.error('[plugin-host] reply failed', error));
  },
  event(kind, payload) {
    if (kind === '__window') return void window.__tkq.windowEvent?.(payload);
    if (kind === '__shortcut') return void window.__tkq.shortcutFire?.(payload.accel);
    if (!Object.hasOwn(handlers, kind)) return;
    for (const handler of [...handlers[kind]]) {
      try {
        handler(payload);
      } catch (error) {
        uncaught(error);
      }
    }
  },
};

// The plugin list shows the first error that the plugin did not catch. The plugin still runs, but some of its
// functions may not work.
let hasMistake = false;
async function noteMistake(error) {
  if (hasMistake) return;
  hasMistake = true;
  rpc('host.mistake', { text: await wordsOf(error) }).catch(() => {});
}
window.__tkq.noteMistake = noteMistake;
addEventListener('unhandledrejection', ({ reason }) => {
  log.warn('unhandled rejection', reason);
  noteMistake(reason);
});
addEventListener('error', ({ message, error, filename, lineno, colno }) => {
  log.error(message || 'error', error ?? '');
  noteMistake(`${message || 'error'} (${filename}:${lineno}:${colno})`);
});

rpc('host.ready', {}).catch((error) => console.error('[plugin-host] ready failed', error));
