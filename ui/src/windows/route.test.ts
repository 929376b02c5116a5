import { expect, test } from 'vitest';
import { parseRoute } from './route';

test.each([
  ['', '', {}],
  ['#settings?page=microphone', 'settings', { page: 'microphone' }],
  [
    '#/dialog/client-connection-info?nickname=J%C3%B6rg+B&id=5',
    'dialog/client-connection-info',
    { nickname: 'Jörg B', id: '5' },
  ],
])('the route %s has a name and parameters', (hash, name, params) => {
  const route = parseRoute(hash);
  expect(route.name).toBe(name);
  expect(Object.fromEntries(route.params)).toEqual(params);
});
