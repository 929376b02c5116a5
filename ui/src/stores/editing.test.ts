import { expect, test } from 'vitest';
import { Editing, conflictCheck, quoteDifference } from './editing';

interface Form {
  name: string;
  topic: string;
  password?: string;
  powers: { join: number; modify: number } | null;
}

test('only what the user has changed is sent, whatever others change in the meantime', async () => {
  let server: Form = { name: 'Hall', topic: 'News', powers: { join: 5, modify: 7 } };
  const editing = new Editing(async () => server);
  const form = () => editing.form.get()!;
  expect([form(), editing.isChanged()]).toEqual([null, false]);
  await editing.load();
  editing.change({ name: 'Lobby', topic: 'Old news' });
  editing.change({ topic: 'News', password: '', powers: { ...form().powers!, join: 50 } });
  expect(editing.changes()).toEqual({ name: 'Lobby', password: '', powers: { join: 50 } });

  // The user has saved the form, but the server has accepted only the new name and not the new power to join.
  // Somebody else has changed the topic and the power to modify.
  server = { name: 'Lobby', topic: 'Latest', powers: { join: 5, modify: 9 } };
  await editing.load();
  expect(form()).toEqual({ name: 'Lobby', topic: 'Latest', password: '', powers: { join: 50, modify: 9 } });
  expect(editing.changes()).toEqual({ password: '', powers: { join: 50 } });

  server = { ...server, powers: null };
  await editing.load();
  expect(editing.changes()).toEqual({ password: '' });
});

test('a form whose data cannot be read cannot be changed, and can be loaded again', async () => {
  let answer = (): Form => {
    throw new Error('refused');
  };
  const editing = new Editing(async () => answer());
  await editing.load();
  editing.change({ name: 'Lobby' });
  expect([editing.failure.get(), editing.form.get(), editing.isChanged()]).toEqual(['refused', null, false]);
  answer = () => ({ name: 'Hall', topic: '', powers: null });
  await editing.load();
  expect([editing.failure.get(), editing.form.get()?.name]).toEqual(['', 'Hall']);
});

test('the user is told once before they replace what somebody else has changed, too', async () => {
  const powers = { join: 5, modify: 7 };
  let server: Form = { name: 'Hall', topic: 'News', powers };
  const editing = new Editing(async () => server);
  await editing.load();
  editing.change({ name: 'Lobby', topic: 'Latest', powers: { join: 50, modify: 7 } });
  server = { name: 'Pier', topic: 'Latest', powers: { join: 10, modify: 9 } };
  expect(await editing.readConflicts()).toEqual([
    { path: ['name'], mine: 'Lobby', theirs: 'Pier' },
    { path: ['powers', 'join'], mine: 50, theirs: 10 },
  ]);
  expect(await editing.readConflicts()).toEqual([]);
  expect(editing.changes()).toEqual({ name: 'Lobby', powers: { join: 50 } });
});

test('a text that somebody else has changed is saved only after the user was told', async () => {
  let now = 'Helps on Fridays';
  const expectUnchanged = conflictCheck('Description', '', () => Promise.resolve(now));
  await expect(expectUnchanged('Warned twice')).rejects.toThrow('form.changedMeanwhile');
  await expectUnchanged('Warned twice');
  now = 'Left';
  await expect(expectUnchanged('Warned twice')).rejects.toThrow('form.changedMeanwhile');
  await expectUnchanged('Left');
});

test('of two long texts the part with the difference is shown', () => {
  const rules = 'Be kind. '.repeat(30);
  const start = `… ${rules.slice(253)}`;
  expect(quoteDifference(`${rules}No ads.`, `${rules}No 🦆`)).toEqual([`${start}No ads.`, `${start}No 🦆`]);
  expect(quoteDifference('Pier', 'Port')).toEqual(['Pier', 'Port']);
  expect(quoteDifference('–', 'x'.repeat(121))).toEqual(['–', `${'x'.repeat(120)} …`]);
});

test('a password that somebody else has set or removed is a conflict, which does not show the password', async () => {
  interface Locked {
    password?: string;
    passwordSet: boolean;
  }
  for (const [mine, wasSet, isSet, told] of [
    ['mine', false, true, [{ path: ['password'], mine: true, theirs: true }]],
    ['mine', true, false, [{ path: ['password'], mine: true, theirs: false }]],
    ['', true, false, []],
    ['mine', true, true, []],
    [undefined, false, true, []],
  ] as const) {
    let server: Locked = { passwordSet: wasSet };
    const editing = new Editing<Locked>(async () => server, ['password', 'passwordSet']);
    await editing.load();
    editing.change({ password: mine });
    server = { passwordSet: isSet };
    expect(await editing.readConflicts()).toEqual(told);
    expect(await editing.readConflicts()).toEqual([]);
  }
});
