import { expect, test } from 'vitest';
import { type Column, found, searchTexts, sorted } from './tableRows';

interface Person {
  name: string;
  seen: number;
}
const columns: Column<Person>[] = [
  { title: 'Name', width: '1fr', text: ({ name }) => name },
  { title: 'Seen', width: '1fr', text: ({ seen }) => `day ${seen}`, order: ({ seen }) => seen },
];
const people = ['Guest 10', 'Élodie', 'guest 9', 'Zoe'].map((name, i) => ({ name, seen: (i * 7) % 12 }));
const names = (rows: Person[]) => rows.map(({ name }) => name);

test('rows are sorted as people expect it, and numbers by their value', () => {
  expect(names(sorted(people, columns, { column: 0, isDown: false }))).toEqual([
    'Élodie',
    'guest 9',
    'Guest 10',
    'Zoe',
  ]);
  expect(sorted(people, columns, { column: 1, isDown: true }).map(({ seen }) => seen)).toEqual([9, 7, 2, 0]);
});

test('the search finds a row only if one cell has all words', () => {
  const search = (wanted: string) => names(found(people, searchTexts(columns), wanted));
  expect(search(' 9  GUEST ')).toEqual(['guest 9']);
  expect(search('guest day')).toEqual([]);
  expect(search('')).toHaveLength(4);
});

test('a short search finds an id only by its beginning, a long one by any part', () => {
  const ids = ['anNa4kQ+x9Lw=', 'Qp7/aNnaR2zzt='];
  const search = (wanted: string) =>
    found(ids, searchTexts([{ title: 'Id', width: '1fr', text: (id: string) => id, isId: true }]), wanted);
  expect(search('anna')).toEqual([ids[0]]);
  expect(search('annar2')).toEqual([ids[1]]);
});
