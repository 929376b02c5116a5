import { expect, test, vi } from 'vitest';
import type { EventRecord } from '../../backend/backend';
import { closeDialog, dialogs, openDialog } from '../../stores/dialogs';

test('a poke waits until the question in the main window is answered', async () => {
  let emit: (record: EventRecord) => void = () => {};
  const shown: string[] = [];
  vi.stubGlobal('window', {
    kq: {
      on: (listener: typeof emit) => (emit = listener),
      ipc: (channel: string, payload: { message: string } | null) => {
        if (channel === 'app:open-poke-received-window') shown.push(payload!.message);
        return Promise.resolve(null);
      },
    },
  });
  const { pokes } = await import('./index');
  pokes.start!();
  const poke = (message: string) => emit({ channel: 'connection:on-poke', args: [{ message }] });
  poke('one');
  openDialog({ title: 'Connect to evil.example?', buttons: [] });
  poke('two');
  poke('three');
  expect(shown).toEqual(['one']);
  closeDialog(dialogs.get()[0]!);
  expect(shown).toEqual(['one', 'two', 'three']);
});
