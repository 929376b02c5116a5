import buffer from './buffer.js';
import crypto from './crypto.js';
import electron from './electron.js';
import EventEmitter from './events.js';
import fs from './fs.js';
import http from './http.js';
import os from './os.js';
import path from './path.js';
import process from './process.js';
import url from './url.js';
import util from './util.js';

const modules = new Map(
  Object.entries({
    fs,
    'fs/promises': fs.promises,
    path,
    http,
    crypto,
    url,
    os,
    util,
    buffer,
    events: EventEmitter,
    process,
    electron,
  }),
);

export const builtinModules = [...modules.keys()];

export function createRequire() {
  const require = (name) => {
    const known = String(name).replace(/^node:/, '');
    if (modules.has(known)) return modules.get(known);
    throw Object.assign(new Error(`Modul "${name}" ist in Talvori KQ-Plugins nicht verfügbar`), {
      code: 'MODULE_NOT_FOUND',
    });
  };
  require.resolve = (name) => name;
  require.cache = {};
  return require;
}

export default { createRequire, builtinModules };
