import { expect, test } from 'vitest';
import { localNames } from './listing';

test('file names from other users become different, visible files in the chosen folder', () => {
  const chosen = ['a.txt', '../../a.txt', '.bashrc', '..', 'photo\u202egpj.sh', 'b\\c.txt', '', '/'];
  expect(localNames(chosen)).toEqual([
    'a.txt',
    '_a.txt',
    '_bashrc',
    '_',
    'photogpj.sh',
    'c.txt',
    'file',
    '_file',
  ]);
});
