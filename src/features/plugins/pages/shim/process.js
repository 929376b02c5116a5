const { process } = window;

export default process;
export const {
  platform,
  arch,
  env,
  argv,
  version,
  versions,
  pid,
  cwd,
  nextTick,
  hrtime,
  uptime,
  memoryUsage,
  exit,
} = process;
