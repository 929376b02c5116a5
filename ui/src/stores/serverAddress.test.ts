import { expect, test } from 'vitest';
import cases from '../../../tests/connection/same_server.json';
import { isSameServer } from './serverAddress';

test.each(cases as [string, string, boolean][])('"%s" and "%s" are one server: %s', (one, other, isSame) => {
  expect(isSameServer(one, other)).toBe(isSame);
  expect(isSameServer(other, one)).toBe(isSame);
});
