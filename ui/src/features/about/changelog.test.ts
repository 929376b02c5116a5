import { expect, test } from 'vitest';
import { parseChangelog } from './changelog';

test('a changelog is read with its marks, wrapped lines and a byte-order mark', () => {
  const text =
    '\uFEFFTalvori KQ\r\n\r\n4.3.4:\r\n+ New\r\n  and more\r\n- Mended\r\n\r\n4.3.3:\r\n* Other\r\n! Look\r\n';
  expect(parseChangelog(text)).toEqual([
    {
      version: '4.3.4',
      changes: [
        { kind: 'new', text: 'New and more' },
        { kind: 'fix', text: 'Mended' },
      ],
    },
    {
      version: '4.3.3',
      changes: [
        { kind: 'change', text: 'Other' },
        { kind: 'important', text: 'Look' },
      ],
    },
  ]);
});
