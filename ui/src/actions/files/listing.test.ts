import { expect, test } from 'vitest';
import { localNames } from './listing';

test('what others call their files names files in the chosen folder, one for each', () => {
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
