import { expect, test, vi } from 'vitest';
import { dialogs } from '../../stores/dialogs';
import { askRemoval } from './askRemoval';

test('items that are gone already cause no error when they are removed, but a refusal does', async () => {
  vi.stubGlobal('window', { kq: { closeBy() {}, ipc: async () => null } });
  const removeAll = (...kinds: string[]) => {
    const remove = async (kind: string) => {
      if (kind) throw Object.assign(new Error(kind), { words: kind, kind });
    };
    askRemoval({ items: kinds, nameOf: (kind) => kind, title: '', remove, after() {} });
    return dialogs.get().at(-1)!.buttons.at(-1)!.run!('');
  };
  await removeAll('', 'nothing-there', 'privilege-key', 'person-unknown');
  await expect(removeAll('privilege-key', 'not-allowed')).rejects.toThrow(/^not-allowed: not-allowed$/);
});
