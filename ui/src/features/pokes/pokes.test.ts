import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { EventRecord } from '../../backend/backend';
import { announced, closeDialog, dialogs, notices, openDialog } from '../../stores/dialogs';

const listeners: ((record: EventRecord) => void)[] = [];
const emit = (channel: string, message: string) =>
  listeners.forEach((listener) =>
    listener({ channel, args: [{ message, invokerName: message, invokerUid: message }] }),
  );
const asked: [channel: string, message?: string][] = [];

beforeAll(async () => {
  vi.stubGlobal('window', {
    kq: {
      on: (listener: (record: EventRecord) => void) => listeners.push(listener),
      ipc: (channel: string, payload: { message: string } | null) => {
        asked.push(payload ? [channel, payload.message] : [channel]);
        return Promise.resolve(null);
      },
    },
  });
  const { pokes } = await import('./index');
  pokes.start!();
});
beforeEach(() => void (asked.length = 0));

test('a poke waits until the question in the main window is answered', () => {
  const poke = (message: string) => emit('connection:on-poke', message);
  const shown = (...messages: string[]) => messages.map((each) => ['app:open-poke-received-window', each]);
  poke('one');
  openDialog({ title: 'Connect to evil.example?', buttons: [] });
  poke('two');
  poke('three');
  expect(asked).toEqual(shown('one'));
  closeDialog(dialogs.get()[0]!);
  expect(asked).toEqual(shown('one', 'two', 'three'));
});

test('screen readers do not read out somebody who pokes again and again, but everybody else', () => {
  announced.set([]);
  for (const name of ['Troll', 'Troll', 'Troll', 'Troll', 'Troll', 'Ana']) emit('connection:on-poke', name);
  expect(announced.get()).toHaveLength(2 * 4); // each poke, and the key that leads to it
});

test('if the poke window would take the focus there is one notice for all pokes, and a click opens the window', async () => {
  const told: { title: string; onclick?: () => void; close: () => void }[] = [];
  vi.stubGlobal('document', { hasFocus: () => false, hidden: true });
  vi.stubGlobal(
    'Notification',
    class {
      static requestPermission = () => Promise.resolve();
      onclick?: () => void;
      onshow = () => {};
      constructor(readonly title: string) {
        queueMicrotask(() => this.onshow());
        told.push(this);
      }
      close = () => void told.splice(told.indexOf(this), 1);
    },
  );
  emit('app:on-poke-waits', 'Ana');
  emit('app:on-poke-waits', 'Bo');
  await vi.waitFor(() => expect(told.map(({ title }) => title)).toEqual(['Bo']));
  expect(notices.get()).toHaveLength(1);
  told[0]!.onclick!();
  expect(asked).toContainEqual(['app:go-to-pokes']);
  await vi.waitFor(() => expect([told, notices.get()]).toEqual([[], []]));

  // The notice disappears when the user has read the poke in its window.
  emit('app:on-poke-waits', 'Ana');
  await vi.waitFor(() => expect(told).toHaveLength(1));
  listeners.forEach((listener) => listener({ channel: 'app:on-poke-received-updated', args: [[]] }));
  await vi.waitFor(() => expect([told, notices.get()]).toEqual([[], []]));
});
