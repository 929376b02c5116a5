import { promises } from './fs.js';

export default promises;
export const {
  readFile,
  writeFile,
  appendFile,
  mkdir,
  readdir,
  stat,
  lstat,
  access,
  copyFile,
  cp,
  rename,
  unlink,
  rm,
  rmdir,
  realpath,
} = promises;
