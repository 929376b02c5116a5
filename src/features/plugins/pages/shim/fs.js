import { fileURLToPath } from './url.js';

const { info, rpc, rpcSync, Buffer, EventEmitter, bytesToBase64, base64ToBytes } = window.__tkq;

export const constants = { F_OK: 0, R_OK: 4, W_OK: 2, X_OK: 1, COPYFILE_EXCL: 1 };

// ---- Arguments of the functions

function pathOf(path) {
  if (path instanceof URL && path.origin === location.origin) return fileURLToPath(path);
  const address = String(path?.href ?? path);
  if (typeof path !== 'string' || address.startsWith('file:')) {
    if (!/^[a-z][a-z0-9+.-]+:/i.test(address)) return address;
    return decodeURIComponent(new URL(address).pathname).replace(/^\/(?=[A-Za-z]:)/, '');
  }
  return path;
}
const encodingOf = (options) => (typeof options === 'string' ? options : options?.encoding);

function bytesOf(data, encoding) {
  if (typeof data === 'string') return Buffer.from(data, encoding);
  if (ArrayBuffer.isView(data) || data instanceof ArrayBuffer) return Buffer.from(data);
  return Buffer.from(String(data));
}
const largestFile = 64 << 20;

function writing(path, data, options) {
  const bytes = bytesOf(data, encodingOf(options));
  if (bytes.length > largestFile)
    throw Object.assign(new Error(`EIO: File too large, '${pathOf(path)}'`), { code: 'EIO' });
  return { path: pathOf(path), data: bytesToBase64(bytes) };
}
// Returns the name and the arguments of the program's call that writes a file. The call depends on the flag
// with which the plugin opens the file, like 'w', 'a' or 'wx'.
function writingBy(path, data, options, usual) {
  const flag = String(options?.flag ?? usual);
  const what = writing(path, data, options);
  if (flag.includes('x')) return ['fs.writeFile', { ...what, exclusive: true }];
  return [flag.includes('a') ? 'fs.appendFile' : 'fs.writeFile', what];
}
const removing = (path, options) => ({
  path: pathOf(path),
  recursive: Boolean(options?.recursive),
  force: Boolean(options?.force),
});
const moving = (from, to) => ({ from: pathOf(from), to: pathOf(to) });

// ---- Results of the functions

function content(base64, options) {
  const bytes = Buffer.from(base64ToBytes(base64));
  const encoding = encodingOf(options);
  return encoding ? bytes.toString(encoding) : bytes;
}

const no = () => false;

export class Stats {
  constructor({ size, mtimeMs, ctimeMs, birthtimeMs, isFile, isDirectory }) {
    Object.assign(this, { size, mtimeMs, ctimeMs, birthtimeMs, atimeMs: mtimeMs });
    this.mtime = this.atime = new Date(mtimeMs);
    this.ctime = new Date(ctimeMs);
    this.birthtime = new Date(birthtimeMs);
    this.mode = isDirectory ? 0o40755 : 0o100644;
    this.isFile = () => isFile;
    this.isDirectory = () => isDirectory;
  }
}
for (const name of ['isSymbolicLink', 'isFIFO', 'isSocket', 'isBlockDevice', 'isCharacterDevice'])
  Stats.prototype[name] = no;

export class Dirent {
  constructor({ name, isFile, isDirectory }, folder) {
    this.name = name;
    this.parentPath = this.path = folder;
    this.isFile = () => isFile;
    this.isDirectory = () => isDirectory;
    this.isSymbolicLink = no;
  }
}

const missing = (path) =>
  Object.assign(new Error(`ENOENT: no such file or directory, access '${path}'`), { code: 'ENOENT' });

// ---- Synchronous functions, which block the page

export function existsSync(path) {
  try {
    return Boolean(rpcSync('fs.exists', { path: pathOf(path) }));
  } catch {
    return false;
  }
}
export function statSync(path, options) {
  try {
    return new Stats(rpcSync('fs.stat', { path: pathOf(path) }));
  } catch (error) {
    if (options?.throwIfNoEntry === false && error.code === 'ENOENT') return undefined;
    throw error;
  }
}
export const lstatSync = statSync;
export function accessSync(path) {
  if (!existsSync(path)) throw missing(pathOf(path));
}
export const readFileSync = (path, options) =>
  content(rpcSync('fs.readFile', { path: pathOf(path) }), options);
export function writeFileSync(path, data, options) {
  rpcSync(...writingBy(path, data, options, 'w'));
}
export function appendFileSync(path, data, options) {
  rpcSync(...writingBy(path, data, options, 'a'));
}
export function mkdirSync(path, options) {
  const recursive = options === true || Boolean(options?.recursive);
  const isNew = recursive && !existsSync(path);
  try {
    rpcSync('fs.mkdir', { path: pathOf(path), recursive });
  } catch (error) {
    if (recursive && error.code === 'EEXIST') return undefined;
    throw error;
  }
  return isNew ? pathOf(path) : undefined;
}
export function readdirSync(path, options) {
  const folder = pathOf(path);
  const entries = rpcSync('fs.readdir', { path: folder });
  return entries.map((entry) => (options?.withFileTypes ? new Dirent(entry, folder) : entry.name));
}
export function copyFileSync(from, to) {
  rpcSync('fs.copyFile', moving(from, to));
}
export function cpSync(from, to, options) {
  if (!statSync(from).isDirectory())
    return void rpcSync('fs.copyFile', { ...moving(from, to), keepExisting: options?.force === false });
  if (!options?.recursive)
    throw Object.assign(new Error('cpSync: directory needs { recursive: true }'), { code: 'ERR_FS_EISDIR' });
  mkdirSync(to, { recursive: true });
  const separator = info.platform === 'win32' ? '\\' : '/';
  for (const name of readdirSync(from))
    cpSync(pathOf(from) + separator + name, pathOf(to) + separator + name, options);
}
export function renameSync(from, to) {
  rpcSync('fs.rename', moving(from, to));
}
export function unlinkSync(path) {
  rpcSync('fs.unlink', { path: pathOf(path) });
}
export function rmSync(path, options) {
  rpcSync('fs.rm', removing(path, options));
}
export function rmdirSync(path, options) {
  rpcSync('fs.rm', removing(path, { recursive: options?.recursive }));
}
export const realpathSync = Object.assign((path) => pathOf(path), { native: (path) => pathOf(path) });

// ---- Functions that return promises

export const promises = {
  readFile: async (path, options) => content(await rpc('fs.readFile', { path: pathOf(path) }), options),
  async writeFile(path, data, options) {
    await rpc(...writingBy(path, data, options, 'w'));
  },
  async appendFile(path, data, options) {
    await rpc(...writingBy(path, data, options, 'a'));
  },
  mkdir: async (path, options) => mkdirSync(path, options),
  readdir: async (path, options) => readdirSync(path, options),
  stat: async (path) => new Stats(await rpc('fs.stat', { path: pathOf(path) })),
  lstat: async (path) => promises.stat(path),
  async access(path) {
    if (!(await rpc('fs.exists', { path: pathOf(path) }))) throw missing(pathOf(path));
  },
  async copyFile(from, to) {
    await rpc('fs.copyFile', moving(from, to));
  },
  cp: async (from, to, options) => cpSync(from, to, options),
  async rename(from, to) {
    await rpc('fs.rename', moving(from, to));
  },
  async unlink(path) {
    await rpc('fs.unlink', { path: pathOf(path) });
  },
  rm: async (path, options) => rmSync(path, options),
  rmdir: async (path, options) => rmdirSync(path, options),
  realpath: async (path) => pathOf(path),
};

// ---- Functions with a callback as last argument

const withCallback =
  (name) =>
  (...args) => {
    const callback = args.pop();
    promises[name](...args).then(
      (value) => callback(null, value),
      (error) => callback(error),
    );
  };
export const readFile = withCallback('readFile');
export const writeFile = withCallback('writeFile');
export const appendFile = withCallback('appendFile');
export const mkdir = withCallback('mkdir');
export const readdir = withCallback('readdir');
export const stat = withCallback('stat');
export const lstat = withCallback('lstat');
export const access = withCallback('access');
export const copyFile = withCallback('copyFile');
export const rename = withCallback('rename');
export const unlink = withCallback('unlink');
export const rm = withCallback('rm');
export function exists(path, callback) {
  promises.access(path).then(
    () => callback(true),
    () => callback(false),
  );
}

// ---- Streams. A file is read or written as a whole. Events like "finish" and "close" are delayed, because
// plugins may add their listeners only after calling `end` or `pipe`.

class ReadStream extends EventEmitter {
  constructor(path, options) {
    super();
    Object.assign(this, {
      path: pathOf(path),
      encoding: encodingOf(options),
      // `end` is the position of the last byte that is read
      part: { start: options?.start ?? 0, end: options?.end ?? Infinity },
      readable: true,
      hasFlowed: false,
    });
    setTimeout(() => this.flow());
  }
  on(name, fn) {
    super.on(name, fn);
    if (name === 'data') setTimeout(() => this.flow());
    return this;
  }
  read(encoding) {
    const bytes = readFileSync(this.path).subarray(this.part.start, this.part.end + 1);
    return encoding ? bytes.toString(encoding) : bytes;
  }
  flow() {
    if (this.hasFlowed || this.listenerCount('data') === 0) return;
    this.hasFlowed = true;
    let data;
    try {
      data = this.read(this.encoding);
    } catch (error) {
      return void this.emit('error', error);
    }
    this.emit('open');
    this.emit('data', data);
    this.readable = false;
    this.emit('end');
    this.emit('close');
  }
  pipe(destination) {
    this.hasFlowed = true;
    let bytes;
    try {
      bytes = this.read();
    } catch (error) {
      this.emit('error', error);
      destination.destroy?.();
      return destination;
    }
    destination.end(bytes);
    queueMicrotask(() => {
      this.emit('end');
      this.emit('close');
    });
    return destination;
  }
  destroy() {
    this.hasFlowed = true;
    this.emit('close');
    return this;
  }
  async *[Symbol.asyncIterator]() {
    this.hasFlowed = true;
    yield this.read(this.encoding);
  }
}

class WriteStream extends EventEmitter {
  constructor(path, options) {
    super();
    Object.assign(this, { path: pathOf(path), flag: options?.flags, writable: true, pieces: [] });
  }
  write(chunk, encoding, callback) {
    this.pieces.push(bytesOf(chunk, typeof encoding === 'string' ? encoding : undefined));
    const done = typeof encoding === 'function' ? encoding : callback;
    if (done) queueMicrotask(done);
    return true;
  }
  end(...args) {
    const done = args.find((value) => typeof value === 'function');
    const [chunk, encoding] = args;
    if (!this.writable) return this;
    if (chunk != null && chunk !== done)
      this.write(chunk, typeof encoding === 'string' ? encoding : undefined);
    this.writable = false;
    try {
      writeFileSync(this.path, Buffer.concat(this.pieces), { flag: this.flag });
    } catch (error) {
      this.emit('error', error);
      return this;
    }
    queueMicrotask(() => {
      this.emit('finish');
      this.emit('close');
      done?.();
    });
    return this;
  }
  destroy() {
    this.writable = false;
    this.emit('close');
    return this;
  }
}

export const createReadStream = (path, options) => new ReadStream(path, options);
export const createWriteStream = (path, options) => new WriteStream(path, options);
export function watch() {
  console.warn('[plugin-host] fs.watch wird nicht unterstützt');
  return Object.assign(new EventEmitter(), { close() {} });
}

export default {
  constants,
  Stats,
  Dirent,
  existsSync,
  statSync,
  lstatSync,
  accessSync,
  readFileSync,
  writeFileSync,
  appendFileSync,
  mkdirSync,
  readdirSync,
  copyFileSync,
  cpSync,
  renameSync,
  unlinkSync,
  rmSync,
  rmdirSync,
  realpathSync,
  promises,
  readFile,
  writeFile,
  appendFile,
  mkdir,
  readdir,
  stat,
  lstat,
  access,
  copyFile,
  rename,
  unlink,
  rm,
  exists,
  createReadStream,
  createWriteStream,
  watch,
};
