export const { EventEmitter } = window.__tkq;

export const once = (emitter, name) =>
  new Promise((resolve, reject) => {
    emitter.once(name, (...args) => resolve(args));
    if (name !== 'error') emitter.once('error', reject);
  });

EventEmitter.once = once;
export default EventEmitter;
