const { rpcSync, Buffer, bytesToBase64, base64ToBytes } = window.__tkq;

export const webcrypto = window.crypto;
export const subtle = webcrypto.subtle;
export const randomUUID = () => webcrypto.randomUUID();
export const getRandomValues = (array) => webcrypto.getRandomValues(array);

const longestFill = 65536; // `getRandomValues` fills no more bytes at once

export function randomBytes(size, callback) {
  const bytes = Buffer.alloc(size);
  for (let i = 0; i < size; i += longestFill) getRandomValues(bytes.subarray(i, i + longestFill));
  if (!callback) return bytes;
  queueMicrotask(() => callback(null, bytes));
}

export function randomInt(min, max) {
  const [from, to] = max === undefined ? [0, min] : [min, max];
  return from + (getRandomValues(new Uint32Array(1))[0] % (to - from));
}

export function createHash(algorithm) {
  const pieces = [];
  return {
    update(data, encoding) {
      pieces.push(Buffer.from(data, typeof data === 'string' ? encoding : undefined));
      return this;
    },
    digest(encoding) {
      const data = bytesToBase64(Buffer.concat(pieces));
      const bytes = Buffer.from(base64ToBytes(rpcSync('host.hash', { alg: String(algorithm), data })));
      return encoding ? bytes.toString(encoding) : bytes;
    },
  };
}

const missing = (name) => () => {
  throw new Error(`crypto.${name} ist in Talvori KQ-Plugins nicht verfügbar`);
};
export const createHmac = missing('createHmac');
export const createCipheriv = missing('createCipheriv');
export const createDecipheriv = missing('createDecipheriv');
export const createVerify = missing('createVerify');
export const createSign = missing('createSign');

export default {
  randomUUID,
  randomBytes,
  randomInt,
  createHash,
  webcrypto,
  subtle,
  getRandomValues,
  createHmac,
  createCipheriv,
  createDecipheriv,
  createVerify,
  createSign,
};
