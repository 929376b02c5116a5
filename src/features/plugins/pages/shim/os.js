const { info } = window.__tkq;

const types = { win32: 'Windows_NT', darwin: 'Darwin' };

export const EOL = info.platform === 'win32' ? '\r\n' : '\n';
export const platform = () => info.platform;
export const arch = () => info.arch;
export const type = () => types[info.platform] ?? 'Linux';
export const release = () => '';
export const hostname = () => 'localhost';
export const homedir = () => info.pluginPath;
export const tmpdir = () => info.pluginPath;
export const cpus = () => [];
export const totalmem = () => 0;
export const freemem = () => 0;
export const uptime = () => performance.now() / 1000;
export const networkInterfaces = () => ({});
export const userInfo = () => ({ username: '', homedir: info.pluginPath });

export default {
  EOL,
  platform,
  arch,
  type,
  release,
  hostname,
  homedir,
  tmpdir,
  cpus,
  totalmem,
  freemem,
  uptime,
  networkInterfaces,
  userInfo,
};
