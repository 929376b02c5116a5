// `promisify` is made for functions whose last argument is a callback, which gets an error as its first
// argument. Functions like `setTimeout` work differently, so each of them needs its own version for
// `promisify`.
const custom = Symbol.for('nodejs.util.promisify.custom');
window.setTimeout[custom] ??= (ms, value) => new Promise((resolve) => setTimeout(resolve, ms, value));
window.setImmediate[custom] ??= (value) => new Promise((resolve) => setImmediate(resolve, value));

export const promisify = (fn) =>
  fn[custom] ??
  ((...args) =>
    new Promise((resolve, reject) => fn(...args, (error, value) => (error ? reject(error) : resolve(value)))));
promisify.custom = custom;

export function inherits(ctor, superCtor) {
  Object.setPrototypeOf(ctor.prototype, superCtor.prototype);
  Object.setPrototypeOf(ctor, superCtor);
}

export function inspect(value) {
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

const written = {
  '%s': String,
  '%d': (value) => String(Math.trunc(Number(value))),
  '%i': (value) => String(Math.trunc(Number(value))),
  '%f': (value) => String(Number(value)),
};

export function format(first, ...rest) {
  if (typeof first !== 'string') return [first, ...rest].map(inspect).join(' ');
  const text = first.replace(/%[sdifjoO%]/g, (token) => {
    if (token === '%%') return '%';
    return rest.length > 0 ? (written[token] ?? inspect)(rest.shift()) : token;
  });
  return [text, ...rest.map(inspect)].join(' ');
}

export const deprecate = (fn) => fn;

export const types = {
  isPromise: (value) => value instanceof Promise,
  isDate: (value) => value instanceof Date,
  isRegExp: (value) => value instanceof RegExp,
  isUint8Array: (value) => value instanceof Uint8Array,
};

export const { TextEncoder, TextDecoder } = window;

export default { promisify, inherits, inspect, format, deprecate, types, TextEncoder, TextDecoder };
