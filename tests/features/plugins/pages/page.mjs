// Runs a plugin's page in Node.js. A fake program answers the page's calls.
import { webcrypto } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { runInThisContext } from 'node:vm';

const folder = new URL('../../../../src/features/plugins/pages/', import.meta.url);

export const program = {
  info: {
    id: 'demo',
    name: 'Demo',
    version: '1.2.3',
    pluginPath: 'C:\\Plugins\\demo',
    permissions: `events.talk connection.read voice.volume voice.whisper voice.spatial voice.sound`
      .split(' ')
      .concat(' ', 7),
    entryUrl: './plugin/main.js',
    platform: 'win32',
    arch: 'x64',
    appVersion: '4.3.4',
  },
  calls: [], // all calls from the page, as [op, args]; `op` is the call's name
  answers: {}, // name of a call -> function that returns the answer; if it throws an error, the call fails
  answer(op, args) {
    program.calls.push([op, args]);
    try {
      const value = op === 'host.info' ? program.info : program.answers[op]?.(args);
      return { ok: true, value: value ?? null };
    } catch ({ message, code }) {
      return { ok: false, error: message, code: code ?? null };
    }
  },
  // Returns the calls that the page has made since the last time, without those that every plugin's page makes by
  // itself.
  asked() {
    return program.calls.splice(0).filter(([op]) => !op.startsWith('host.') && op !== 'log');
  },
  refuse(code, text = code) {
    throw Object.assign(new Error(text), { code });
  },
  tell: (...items) => program.socket.onmessage({ data: JSON.stringify(items) }),
  messages: 0,
};

class XMLHttpRequest {
  open(method, address, isAsync) {
    if (method !== 'POST' || isAsync || address !== 'http://x.localhost:9/host/key/rpc')
      throw new Error(address);
  }
  setRequestHeader() {}
  send(body) {
    this.status = 200;
    this.responseText = program.garbled ?? (body ? answerTo(body) : urgent.splice(0).join());
  }
}

function answerTo(call) {
  const { op, args } = JSON.parse(call);
  return JSON.stringify(program.answer(op, args));
}

// Simulates the browser's `prompt`. The page uses it for short calls to the program, because `prompt` blocks until it
// has a result. Each call needs two prompts: the first one sends the call, and the second one returns the answer. If
// the second one returns "later", the page must fetch the answer in another way.
const urgent = [];
function prompt(text) {
  if (text) return void urgent.splice(0, 1, answerTo(text)) ?? '';
  return program.garbled || urgent[0].length > 100 ? 'later' : urgent.pop();
}

class WebSocket {
  constructor(address) {
    if (address !== 'ws://x.localhost:9/host/key/socket') throw new Error(address);
    program.socket = this;
    this.readyState = 0;
    setTimeout(() => {
      this.readyState = 1;
      this.onopen();
    });
  }
  send(text) {
    program.messages++;
    const answers = JSON.parse(text).map(({ id, op, args }) => ({ id, ...program.answer(op, args) }));
    setTimeout(() => this.onmessage({ data: JSON.stringify(answers) }));
  }
}

const set = (name, value) =>
  Object.defineProperty(globalThis, name, { value, writable: true, configurable: true });
// The page replaces `process` by its own object, but the test runner needs the one of Node.js. So this stores it.
const { process } = globalThis;
set('window', globalThis);
set('location', new URL('index.html?x=/y', 'http://x.localhost:9/host/key/'));
set('crypto', webcrypto);
set('XMLHttpRequest', XMLHttpRequest);
set('WebSocket', WebSocket);
set('prompt', prompt);
// Simulates the page's `document`. The page uses it only to find its import map, so every search returns the import
// map.
const [, textContent] = /<script type="importmap">(.*?)<\/script>/s.exec(
  readFileSync(new URL('index.html', folder), 'utf8'),
);
set('document', { querySelector: () => ({ textContent }) });
set('addEventListener', (name, listener) => (program[name] = listener));

export const load = (file) => import(new URL(file, folder).href);

runInThisContext(readFileSync(new URL('runtime.js', folder), 'utf8'), 'runtime.js');
export const pageProcess = globalThis.process;
export const PageBuffer = globalThis.Buffer;
await load('shim/process.js'); // loaded now, because it needs the page's `process` and not the one of Node.js
set('process', process);
set('Buffer', (await import('node:buffer')).Buffer);

export const soon = () => new Promise((resolve) => setTimeout(resolve, 5));
