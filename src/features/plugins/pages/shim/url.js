const { info } = window.__tkq;
const isWindows = info.platform === 'win32';
const { URL, URLSearchParams } = window;

export function fileURLToPath(address) {
  const text = String(address?.href ?? address);
  // A plugin's modules know their own place only as the web address that they were loaded from. This converts
  // the address into a path in the plugin's folder.
  const own = new URL('./plugin/', location.href).href;
  if (text.startsWith(own)) {
    const inner = decodeURIComponent(text.slice(own.length).replace(/[?#].*$/s, ''));
    const folder = info.pluginPath.replace(/[\\/]+$/, '');
    return isWindows ? `${folder}\\${inner.replace(/\//g, '\\')}` : `${folder}/${inner}`;
  }
  if (!/^file:/i.test(text))
    throw Object.assign(new TypeError('The URL must be of scheme file'), { code: 'ERR_INVALID_URL_SCHEME' });
  const path = decodeURIComponent(new URL(text).pathname);
  return isWindows ? path.replace(/^\/(?=[A-Za-z]:)/, '').replace(/\//g, '\\') : path;
}

export function pathToFileURL(path) {
  const text = String(path).replace(/\\/g, '/');
  const whole = encodeURI(text.startsWith('/') ? text : `/${text}`);
  return new URL(`file://${whole.replace(/[?#]/g, encodeURIComponent)}`);
}

export function parse(text) {
  const { protocol, host, hostname, port, pathname, search, hash } = new URL(text, 'http://localhost');
  const query = search.slice(1);
  return {
    protocol,
    host,
    hostname,
    port,
    pathname,
    search,
    query,
    hash,
    href: text,
    path: pathname + search,
  };
}

export const format = (value) => (typeof value === 'string' ? value : (value?.href ?? String(value)));

export { URL, URLSearchParams };
export default { fileURLToPath, pathToFileURL, URL, URLSearchParams, parse, format };
