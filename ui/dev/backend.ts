import type { Door } from '../src/backend/backend';

const door: Door = {
  label: 'main',
  ipc: async (channel) => (channel === 'app:sync-application-language' ? { ok: true, language: 'de' } : null),
  on: () => () => {},
  shell: async () => null,
};
window.kq = door;
