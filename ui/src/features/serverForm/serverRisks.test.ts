import { expect, test } from 'vitest';
import { serverForm } from '../../../dev/world';
import type { ServerForm } from '../../backend/info';
import { entranceRisks } from './serverRisks';

test.each<[string, number, Partial<ServerForm>]>([
  ['all places kept free', 1, { virtualserver_reserved_slots: 32 }],
  ['no more places than are kept free', 1, { virtualserver_maxclients: 4 }],
  ['one place left', 0, { virtualserver_reserved_slots: 31 }],
  ['a message in place of the server', 1, { virtualserver_hostmessage_mode: 3 }],
  ['a message in a window', 0, { virtualserver_hostmessage_mode: 2 }],
  ['another name, however it was before', 0, { virtualserver_name: 'Pier' }],
])('users are asked before they lock everybody out of the server: %s', (_, count, changes) => {
  const before = { ...serverForm('Harbour'), virtualserver_maxclients: 32, virtualserver_reserved_slots: 4 };
  expect(entranceRisks({ ...before, ...changes }, changes)).toHaveLength(count);
});
