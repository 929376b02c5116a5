const { rpc, Buffer, EventEmitter, bytesToBase64, base64ToBytes, servers, uncaught } = window.__tkq;

const patience = 55_000; // ms for the answer to a request; the program itself gives up after 60 s

export const METHODS = ['DELETE', 'GET', 'HEAD', 'OPTIONS', 'PATCH', 'POST', 'PUT'];
export const STATUS_CODES = {
  200: 'OK',
  201: 'Created',
  204: 'No Content',
  301: 'Moved Permanently',
  302: 'Found',
  304: 'Not Modified',
  400: 'Bad Request',
  401: 'Unauthorized',
  403: 'Forbidden',
  404: 'Not Found',
  405: 'Method Not Allowed',
  409: 'Conflict',
  413: 'Payload Too Large',
  500: 'Internal Server Error',
  502: 'Bad Gateway',
  503: 'Service Unavailable',
};

export class IncomingMessage extends EventEmitter {
  constructor({ method, url, headers, body }) {
    super();
    Object.assign(this, { method, url, headers: headers ?? {}, complete: true });
    this.rawHeaders = Object.entries(this.headers).flat();
    Object.assign(this, { httpVersion: '1.1', httpVersionMajor: 1, httpVersionMinor: 1 });
    this.socket = this.connection = { remoteAddress: '127.0.0.1', remotePort: 0, encrypted: false };
    this.hasFlowed = false;
    // The content is stored as `bytes` and not as `body`, because plugins set a property `body` themselves.
    Object.defineProperty(this, 'bytes', { value: Buffer.from(base64ToBytes(body)) });
  }
  on(name, fn) {
    super.on(name, fn);
    if (name === 'data' || name === 'end') this.resume();
    return this;
  }
  setEncoding(encoding) {
    this.encoding = encoding;
    return this;
  }
  resume() {
    if (this.hasFlowed) return this;
    this.hasFlowed = true;
    setTimeout(() => {
      if (this.bytes.length > 0)
        this.emit('data', this.encoding ? this.bytes.toString(this.encoding) : this.bytes);
      this.emit('end');
      this.emit('close');
    });
    return this;
  }
  pipe(destination) {
    destination.end(this.bytes);
    return destination;
  }
  async *[Symbol.asyncIterator]() {
    if (this.bytes.length > 0) yield this.bytes;
  }
}

export class ServerResponse extends EventEmitter {
  constructor(deliver) {
    super();
    this.statusCode = 200;
    this.statusMessage = '';
    this.headersSent = this.writableEnded = this.finished = false;
    this.sendDate = true;
    Object.defineProperties(this, {
      deliver: { value: deliver },
      headers: { value: new Map() },
      pieces: { value: [] },
    });
  }
  setHeader(name, value) {
    this.headers.set(String(name).toLowerCase(), value);
    return this;
  }
  getHeader(name) {
    return this.headers.get(String(name).toLowerCase());
  }
  getHeaders() {
    return Object.fromEntries(this.headers);
  }
  hasHeader(name) {
    return this.headers.has(String(name).toLowerCase());
  }
  removeHeader(name) {
    this.headers.delete(String(name).toLowerCase());
  }
  writeHead(status, message, headers) {
    this.statusCode = status;
    if (typeof message === 'string') this.statusMessage = message;
    else headers = message;
    for (const [name, value] of Array.isArray(headers) ? pairsOf(headers) : Object.entries(headers ?? {}))
      this.setHeader(name, value);
    this.headersSent = true;
    return this;
  }
  flushHeaders() {
    this.headersSent = true;
  }
  write(chunk, encoding, callback) {
    if (chunk != null)
      this.pieces.push(Buffer.from(chunk, typeof encoding === 'string' ? encoding : undefined));
    this.headersSent = true;
    const done = typeof encoding === 'function' ? encoding : callback;
    if (done) queueMicrotask(done);
    return true;
  }
  end(...args) {
    if (this.writableEnded) return this;
    const done = args.find((value) => typeof value === 'function');
    const [chunk, encoding] = args;
    this.write(chunk === done ? null : chunk, typeof encoding === 'string' ? encoding : undefined);
    this.writableEnded = this.finished = true;
    this.deliver({
      status: this.statusCode,
      headers: this.getHeaders(),
      body: bytesToBase64(Buffer.concat(this.pieces)),
    });
    // "finish" and "close" are delayed, because many plugins add their listeners only after calling `end` or
    // `pipe`.
    queueMicrotask(() => {
      this.emit('finish');
      this.emit('close');
      done?.();
    });
    return this;
  }
  destroy() {
    return this.end();
  }
  setTimeout() {
    return this;
  }
}

// Headers come as [[name, value], ...] or as [name, value, name, value, ...].
function pairsOf(list) {
  if (Array.isArray(list[0])) return list;
  return Array.from({ length: list.length >> 1 }, (_, i) => [list[2 * i], list[2 * i + 1]]);
}

export class Server extends EventEmitter {
  constructor(options, handler) {
    super();
    this.listening = false;
    this.port = 0;
    const listener = typeof options === 'function' ? options : handler;
    if (listener) this.on('request', listener);
  }
  listen(...args) {
    let port = 0;
    for (const value of args) {
      if (typeof value === 'function') this.once('listening', value);
      else if (value && typeof value === 'object') port = Number(value.port) || 0;
      else if (!port && (typeof value === 'number' || /^\d+$/.test(value))) port = Number(value);
    }
    rpc('http.listen', { port }).then(
      (reply) => {
        this.port = reply.port;
        this.listening = true;
        servers.set(this.port, this);
        this.emit('listening');
      },
      (error) => {
        if (this.listenerCount('error') > 0) this.emit('error', error);
        else uncaught(error, `[plugin-host] http listen ${port} failed`);
      },
    );
    return this;
  }
  address() {
    return this.listening ? { address: '127.0.0.1', family: 'IPv4', port: this.port } : null;
  }
  close(callback) {
    servers.delete(this.port);
    this.listening = false;
    const closed = () => {
      this.emit('close');
      callback?.();
    };
    rpc('http.close', { port: this.port }).then(closed, closed);
    return this;
  }
  closeAllConnections() {}
  closeIdleConnections() {}
  listenerFailed(error, [, response]) {
    super.listenerFailed(error);
    if (!(response instanceof ServerResponse) || response.writableEnded) return;
    response.statusCode = 500;
    response.end(error instanceof Error ? error.message : String(error));
  }
  setTimeout() {
    return this;
  }
  ref() {
    return this;
  }
  unref() {
    return this;
  }
}

export const createServer = (options, handler) => new Server(options, handler);

export function request() {
  throw new Error('http.request ist in Talvori KQ-Plugins nicht verfügbar — bitte fetch() verwenden');
}
export const get = request;

// Passes a request from one of the plugin's ports to the server that the plugin has opened there.
window.__tkq.httpDispatch = (forwarded) =>
  new Promise((resolve) => {
    const failed = (status) => resolve({ status, headers: {}, body: '' });
    const server = servers.get(forwarded.port);
    if (!server) return failed(503);
    const timer = setTimeout(() => failed(504), patience);
    const response = new ServerResponse((answer) => {
      clearTimeout(timer);
      resolve(answer);
    });
    server.emit('request', new IncomingMessage(forwarded), response);
  });

export default {
  createServer,
  Server,
  IncomingMessage,
  ServerResponse,
  STATUS_CODES,
  METHODS,
  request,
  get,
};
