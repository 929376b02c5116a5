// Runs before all modules of a plugin's page. It connects to the program and provides the globals that
// plugins expect from Node.
'use strict';
(() => {
  const folder = location.href.slice(0, location.href.replace(/[?#].*/, '').lastIndexOf('/') + 1);

  // ---- Calls to the program: README.md beside this file describes the protocol

  // The longest message, enough for a file of 64 MiB in Base64. The program's own limits are in host.cpp.
  const mostBytes = (100 << 20) - 2;
  const mostValues = 4_000_000;
  const mostLevels = 120;

  const isDeeper = (value, levels) =>
    value !== null &&
    typeof value === 'object' &&
    (levels === 0 || Object.values(value).some((inner) => isDeeper(inner, levels - 1)));

  // JSON that the program can read. Half an emoji (a lone surrogate, left where a text was cut) is no valid
  // character, so it is replaced.
  function textOf(value) {
    const text = JSON.stringify(value);
    if (!text.includes('\\ud')) return text;
    return text.replace(/\\(ud[89a-f]..|.)/g, (sign, rest) => (rest.length > 1 ? '\ufffd' : sign));
  }

  function request(op, args, id) {
    const text = textOf({ id, op, args: args === undefined ? null : args });
    const count = (sign) => text.split(sign).length - 1;
    const isTooMuch =
      (3 * text.length > mostBytes && new Blob([text]).size > mostBytes) ||
      (text.length > mostValues && count(',') + count('[') + count('{') >= mostValues) ||
      isDeeper(args, mostLevels);
    if (isTooMuch) throw Object.assign(new Error(`EIO: too much at once, ${op}`), { code: 'EIO' });
    return text;
  }

  function answered(reply) {
    if (reply.ok === true) return reply.value;
    const error = new Error(reply.error || 'Plugin-Bridge-Fehler');
    if (reply.code) error.code = reply.code;
    throw error;
  }

  function post(text) {
    const http = new XMLHttpRequest();
    http.open('POST', `${folder}rpc`, false);
    http.setRequestHeader('Content-Type', 'application/json');
    http.send(text);
    try {
      return JSON.parse(http.responseText);
    } catch {
      const error = new Error(`Plugin-Bridge: ungültige Antwort (${http.status})`);
      throw Object.assign(error, { code: 'EIO' });
    }
  }

  // Short calls go through the browser's `prompt`, which takes a tenth of the time of a web request. Longer
  // calls need a web request, because `prompt` cuts off texts above 10 KB.
  const longestQuestion = 8000;
  const askAtOnce = window.prompt.bind(window);
  window.prompt = () => null; // nobody would see a dialog of this hidden page

  // Blocks the whole page until the answer is there.
  function rpcSync(op, args) {
    send(); // sends earlier calls before the page is blocked
    const text = request(op, args);
    if (text.length > longestQuestion) return answered(post(text));
    let answer = askAtOnce(text);
    while (answer === '') answer = askAtOnce('');
    return answered(answer === 'later' ? post('') : JSON.parse(answer));
  }

  const longestMessage = 1 << 20; // in characters; calls that do not fit are sent in another message
  const waiting = new Map(); // the calls under way, by their number
  let lastCall = 0;
  let unsent = []; // messages that were not sent yet, as JSON texts
  let isSending = false;
  let isOver = false;

  const socket = new WebSocket(`${folder.replace(/^http/, 'ws')}socket`);
  socket.onopen = send;
  socket.onmessage = ({ data }) => JSON.parse(data).forEach(receive);
  socket.onclose = () => {
    isOver = true;
    for (const { reject } of waiting.values()) reject(new Error('Plugin-Bridge-Fehler'));
    waiting.clear();
    unsent = [];
  };

  function send() {
    isSending = false;
    if (socket.readyState !== 1) return; // not connected: `onopen` sends the calls later
    const texts = unsent;
    unsent = [];
    while (texts.length > 0) {
      let size = 0;
      let count = 0;
      while (count < texts.length && (count === 0 || size + texts[count].length <= longestMessage))
        size += texts[count++].length;
      socket.send(`[${texts.splice(0, count).join()}]`);
    }
  }

  function rpc(op, args) {
    return new Promise((resolve, reject) => {
      if (isOver) throw new Error('Plugin-Bridge-Fehler');
      const id = lastCall + 1;
      unsent.push(request(op, args, id));
      lastCall = id;
      waiting.set(id, { op, resolve, reject });
      if (isSending) return;
      isSending = true;
      queueMicrotask(send); // calls that follow each other directly are sent together
    });
  }

  function receive(item) {
    if (item.call !== undefined) return window.__tkqHost?.call(item.call, item.method, item.args);
    if (item.event !== undefined) return window.__tkqHost?.event(item.event, item.payload);
    const call = waiting.get(item.id);
    waiting.delete(item.id);
    try {
      call?.resolve(answered(item));
    } catch (error) {
      call.reject(error);
    }
  }

  // ---- Bytes

  function bytesToBase64(bytes) {
    let text = '';
    // `fromCharCode.apply` is seven times as fast as spreading the bytes with "...".
    for (let i = 0; i < bytes.length; i += 0x8000)
      text += String.fromCharCode.apply(null, bytes.subarray(i, i + 0x8000));
    return btoa(text);
  }

  function base64ToBytes(text) {
    const plain = String(text ?? '')
      .replace(/[^A-Za-z0-9+/=_-]/g, '')
      .replace(/-/g, '+')
      .replace(/_/g, '/');
    const binary = atob(plain.padEnd(Math.ceil(plain.length / 4) * 4, '='));
    // A loop, because `Uint8Array.from` takes seconds for a large file.
    const bytes = new Uint8Array(binary.length);
    for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i);
    return bytes;
  }

  const encodings = ['utf8', 'utf-8', 'base64', 'base64url', 'hex', 'latin1', 'binary', 'ascii'];
  const oneByte = ['latin1', 'binary', 'ascii'];
  const encodingName = (encoding) => String(encoding ?? 'utf8').toLowerCase();

  function encode(text, encoding) {
    const name = encodingName(encoding);
    if (name === 'base64' || name === 'base64url') return base64ToBytes(text);
    if (name === 'hex')
      return Uint8Array.from({ length: text.length >> 1 }, (_, i) => {
        const pair = text.slice(2 * i, 2 * i + 2);
        return /^[0-9a-f]{2}$/i.test(pair) ? parseInt(pair, 16) : 0;
      });
    if (oneByte.includes(name)) return Uint8Array.from({ length: text.length }, (_, i) => text.charCodeAt(i));
    return new TextEncoder().encode(text);
  }

  class Buffer extends Uint8Array {
    static from(value, encodingOrOffset, length) {
      const copy = (bytes) => {
        const buffer = new Buffer(bytes.length);
        buffer.set(bytes);
        return buffer;
      };
      if (typeof value === 'string') return copy(encode(value, encodingOrOffset));
      if (value instanceof ArrayBuffer || (window.SharedArrayBuffer && value instanceof SharedArrayBuffer))
        return copy(new Uint8Array(value, encodingOrOffset ?? 0, length));
      if (ArrayBuffer.isView(value))
        return copy(new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
      if (Array.isArray(value)) return copy(value);
      if (value?.type === 'Buffer' && Array.isArray(value.data)) return copy(value.data);
      throw new TypeError('Buffer.from: unsupported value');
    }
    static alloc(size, fill) {
      const buffer = new Buffer(size);
      if (fill !== undefined) buffer.fill(typeof fill === 'string' ? fill.charCodeAt(0) : fill);
      return buffer;
    }
    static allocUnsafe(size) {
      return new Buffer(size);
    }
    static isBuffer(value) {
      return value instanceof Buffer;
    }
    static isEncoding(name) {
      return encodings.includes(String(name).toLowerCase());
    }
    static byteLength(value, encoding) {
      return typeof value === 'string' ? encode(value, encoding).length : value.byteLength;
    }
    static concat(list, total = list.reduce((sum, item) => sum + item.length, 0)) {
      const buffer = new Buffer(total);
      let end = 0;
      for (const item of list) {
        if (end >= total) break;
        buffer.set(item.subarray(0, total - end), end);
        end += item.length;
      }
      return buffer;
    }

    toString(encoding, start = 0, end = this.length) {
      const bytes = this.subarray(start, end);
      const name = encodingName(encoding);
      if (name === 'base64') return bytesToBase64(bytes);
      if (name === 'base64url')
        return bytesToBase64(bytes).replace(/\+/g, '-').replace(/\//g, '_').replace(/=+$/, '');
      if (name === 'hex') return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
      if (oneByte.includes(name)) return Array.from(bytes, (byte) => String.fromCharCode(byte)).join('');
      return new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);
    }
    toJSON() {
      return { type: 'Buffer', data: Array.from(this) };
    }
    equals(other) {
      return this.length === other.length && this.every((byte, i) => byte === other[i]);
    }
    write(text, offset = 0) {
      const bytes = new TextEncoder().encode(text).subarray(0, Math.max(0, this.length - offset));
      this.set(bytes, offset);
      return bytes.length;
    }
    slice(start, end) {
      return Buffer.from(this.subarray(start, end));
    }
    readUInt8(offset = 0) {
      return this[offset];
    }
    readUInt16LE(offset = 0) {
      return this[offset] | (this[offset + 1] << 8);
    }
    readUInt16BE(offset = 0) {
      return (this[offset] << 8) | this[offset + 1];
    }
    readInt16LE(offset = 0) {
      return (this.readUInt16LE(offset) << 16) >> 16;
    }
    readUInt32LE(offset = 0) {
      return (this.readUInt16LE(offset) | (this.readUInt16LE(offset + 2) << 16)) >>> 0;
    }
    readUInt32BE(offset = 0) {
      return ((this.readUInt16BE(offset) << 16) | this.readUInt16BE(offset + 2)) >>> 0;
    }
  }

  // ---- Events

  // `EventEmitter` is a function, not a class: older plugins inherit from it without calling a constructor.
  function EventEmitter() {
    this._events = new Map();
  }

  const eventsOf = (emitter) => {
    if (!Object.hasOwn(emitter, '_events')) emitter._events = new Map();
    return emitter._events;
  };
  const entriesOf = (emitter, name) => {
    const events = eventsOf(emitter);
    if (!events.has(name)) events.set(name, []);
    return events.get(name);
  };
  const remove = (emitter, name, fn) => {
    const entries = entriesOf(emitter, name);
    const index = entries.findIndex((entry) => entry.fn === fn);
    if (index >= 0) entries.splice(index, 1);
    return emitter;
  };

  const emitterFunctions = {
    on(name, fn) {
      entriesOf(this, name).push({ fn });
      return this;
    },
    addListener(name, fn) {
      return this.on(name, fn);
    },
    prependListener(name, fn) {
      entriesOf(this, name).unshift({ fn });
      return this;
    },
    once(name, fn) {
      entriesOf(this, name).push({ fn, once: true });
      return this;
    },
    off(name, fn) {
      return remove(this, name, fn);
    },
    removeListener(name, fn) {
      return remove(this, name, fn);
    },
    removeAllListeners(name) {
      if (name === undefined) this._events = new Map();
      else entriesOf(this, name).length = 0;
      return this;
    },
    emit(name, ...args) {
      const entries = [...entriesOf(this, name)];
      if (name === 'error' && entries.length === 0)
        throw args[0] instanceof Error ? args[0] : new Error(String(args[0]));
      for (const { fn, once } of entries) {
        if (once) remove(this, name, fn);
        try {
          fn.apply(this, args);
        } catch (error) {
          this.listenerFailed(error, args);
        }
      }
      return entries.length > 0;
    },
    listenerFailed(error) {
      uncaught(error);
    },
    listenerCount(name) {
      return entriesOf(this, name).length;
    },
    listeners(name) {
      return entriesOf(this, name).map(({ fn }) => fn);
    },
    eventNames() {
      return [...eventsOf(this).keys()];
    },
    setMaxListeners() {
      return this;
    },
    getMaxListeners() {
      return 0;
    },
  };
  for (const [name, value] of Object.entries(emitterFunctions))
    Object.defineProperty(EventEmitter.prototype, name, { value, writable: true, configurable: true });
  EventEmitter.EventEmitter = EventEmitter;
  EventEmitter.defaultMaxListeners = 10;

  // ---- Globals for the plugin's modules

  function logged(value) {
    if (value instanceof Error) return value.stack || value.message;
    if (typeof value === 'string') return value;
    try {
      return JSON.stringify(value) ?? String(value);
    } catch {
      return String(value);
    }
  }

  const info = rpcSync('host.info');

  function hrtime(before) {
    const now = performance.now();
    const seconds = Math.trunc(now / 1000);
    const time = [seconds, Math.trunc((now - 1000 * seconds) * 1e6)];
    return before ? [time[0] - before[0], time[1] - before[1]] : time;
  }
  hrtime.bigint = () => BigInt(Math.trunc(performance.now() * 1e6));

  const process = Object.assign(new EventEmitter(), {
    platform: info.platform,
    arch: info.arch,
    env: {},
    argv: ['talvori-kq', info.id],
    version: 'v18.0.0',
    versions: { node: '18.0.0', talvori: info.appVersion },
    pid: 0,
    resourcesPath: '',
    cwd: () => info.pluginPath,
    nextTick: (fn, ...args) => queueMicrotask(() => fn(...args)),
    hrtime,
    uptime: () => performance.now() / 1000,
    memoryUsage: () => ({ rss: 0, heapTotal: 0, heapUsed: 0, external: 0 }),
    exit: () => console.warn(`[plugin:${info.id}] process.exit() ignoriert`),
  });

  Object.assign(window, { global: window, Buffer, process });
  window.setImmediate ??= (fn, ...args) => setTimeout(fn, 0, ...args);
  window.clearImmediate ??= (id) => clearTimeout(id);

  // The plugin's console output goes to the program's log, too: nobody sees the console of this hidden page.
  for (const [name, level] of Object.entries({ log: 'info', info: 'info', warn: 'warn', error: 'error' })) {
    const write = console[name].bind(console);
    console[name] = (...values) => {
      write(...values);
      rpc('log', { level, text: values.map(logged).join(' ') }).catch(() => {});
    };
  }

  // Handles an error that the plugin did not catch.
  function uncaught(error, ...words) {
    console.error(...words, error);
    window.__tkq.noteMistake?.(error);
  }

  window.__tkq = {
    info,
    rpc,
    rpcSync,
    isSaving: () => [...waiting.values()].some(({ op }) => /^(fs|storage)\./.test(op)),
    Buffer,
    EventEmitter,
    bytesToBase64,
    base64ToBytes,
    uncaught,
    servers: new Map(),
    noteMistake: null,
    httpDispatch: null,
    windowEvent: null,
    shortcutFire: null,
  };
})();
