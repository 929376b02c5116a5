const { info } = window.__tkq;

// The functions of the module "path", for Windows or for all other systems.
function flavour(isWindows) {
  const sep = isWindows ? '\\' : '/';
  const separators = isWindows ? /[\\/]+/ : /\/+/;
  const isSeparator = (character) => character === '/' || (isWindows && character === '\\');
  const withoutEnd = (text) => {
    let end = text.length;
    while (end > 0 && isSeparator(text[end - 1])) end--;
    return text.slice(0, end);
  };

  // Splits a path into its root, like "C:\" or "/", and the rest.
  function split(path) {
    const share = isWindows && /^[\\/]{2}[^\\/]+[\\/]+[^\\/]+(?=[\\/]|$)/.exec(path);
    if (share)
      return {
        root: `${share[0].replace(/\//g, '\\')}\\`,
        rest: path.slice(share[0].length).replace(/^[\\/]+/, ''),
        absolute: true,
      };
    if (isWindows && /^[A-Za-z]:/.test(path)) {
      const absolute = isSeparator(path[2]);
      const drive = `${path[0].toUpperCase()}:`;
      return { root: absolute ? `${drive}\\` : drive, rest: path.slice(2).replace(/^[\\/]+/, ''), absolute };
    }
    if (!isSeparator(path[0])) return { root: '', rest: path, absolute: false };
    let start = 0;
    while (isSeparator(path[start])) start++;
    return { root: sep, rest: path.slice(start), absolute: true };
  }

  function partsOf(rest, absolute) {
    const parts = [];
    for (const part of rest.split(separators)) {
      if (part === '' || part === '.') continue;
      if (part !== '..') parts.push(part);
      else if (parts.length > 0 && parts.at(-1) !== '..') parts.pop();
      else if (!absolute) parts.push(part);
    }
    return parts;
  }

  const functions = {
    sep,
    delimiter: isWindows ? ';' : ':',
    normalize(path) {
      const text = String(path);
      const { root, rest, absolute } = split(text);
      const parts = partsOf(rest, absolute);
      const end = parts.length > 0 && isSeparator(text.at(-1)) ? sep : '';
      return root + parts.join(sep) + end || '.';
    },
    isAbsolute: (path) => split(String(path)).absolute,
    join(...parts) {
      return functions.normalize(
        parts
          .map(String)
          .filter((part) => part !== '')
          .join(sep),
      );
    },
    resolve(...parts) {
      let path = '';
      for (const part of [info.pluginPath, ...parts.map(String)].reverse()) {
        if (part === '') continue;
        path = path === '' ? part : part + sep + path;
        if (split(part).absolute) break;
      }
      const whole = functions.normalize(path);
      const isRoot = whole.length === 1 || (isWindows && /^[A-Za-z]:\\$/.test(whole));
      return !isRoot && isSeparator(whole.at(-1)) ? whole.slice(0, -1) : whole;
    },
    dirname(path) {
      const { root, rest } = split(String(path));
      const inner = withoutEnd(rest);
      let end = inner.length;
      while (end > 0 && !isSeparator(inner[end - 1])) end--;
      return end === 0 ? root || '.' : root + withoutEnd(inner.slice(0, end));
    },
    basename(path, ext) {
      const base = withoutEnd(String(path)).split(separators).at(-1);
      return ext && base !== ext && base.endsWith(ext) ? base.slice(0, -ext.length) : base;
    },
    extname(path) {
      const base = functions.basename(path);
      const dot = base.lastIndexOf('.');
      return dot > 0 ? base.slice(dot) : '';
    },
    relative(from, to) {
      const [start, end] = [from, to].map((path) => functions.resolve(path));
      const key = isWindows ? (text) => text.toLowerCase() : (text) => text;
      if (key(start) === key(end)) return '';
      const [a, b] = [split(start), split(end)];
      if (key(a.root) !== key(b.root)) return end;
      const [there, here] = [partsOf(a.rest, true), partsOf(b.rest, true)];
      let same = 0;
      while (same < there.length && same < here.length && key(there[same]) === key(here[same])) same++;
      return [...there.slice(same).map(() => '..'), ...here.slice(same)].join(sep);
    },
    parse(path) {
      const base = functions.basename(path);
      const ext = functions.extname(path);
      return {
        root: split(String(path)).root,
        dir: functions.dirname(path),
        base,
        ext,
        name: ext ? base.slice(0, -ext.length) : base,
      };
    },
    format({ root, dir, base, name, ext }) {
      const folder = dir || root || '';
      const file = base || `${name ?? ''}${ext ?? ''}`;
      if (!folder) return file;
      return folder === root ? folder + file : folder + sep + file;
    },
    toNamespacedPath: (path) => path,
  };
  return functions;
}

const win32 = flavour(true);
const posix = flavour(false);
Object.assign(win32, { win32, posix });
Object.assign(posix, { win32, posix });
const path = info.platform === 'win32' ? win32 : posix;

export default path;
export { win32, posix };
export const {
  sep,
  delimiter,
  normalize,
  isAbsolute,
  join,
  resolve,
  dirname,
  basename,
  extname,
  relative,
  parse,
  format,
  toNamespacedPath,
} = path;
