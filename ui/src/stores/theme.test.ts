import { readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { settings } from './settings';
import { asksForOutsidePictures, colorScheme } from './theme';

test.each([
  ['a { background: url("kq-picture://web/?url=https%3A%2F%2Fa.example") }', true],
  ['a { background: url(KQ-Picture:web) }', true],
  [String.raw`a { background: url("\6bq-p\69 cture:web") }`, true],
  [String.raw`a { background: url("\00006B\71-pic\ture:web") }`, true],
  ['a { background: url("kq-\\\npicture:web") }', true],
  [String.raw`a { background: url("kq-\9picture:web") }`, true],
  [String.raw`a { background: url("kq-pictur\65	:web") }`, true],
  ['a { background: url(fnm-catalog-img://cache/0123456789abcdef0123456789abcdef01234567) }', true],
  ['a { background: url("data:image/png;base64,AAAA"); content: "\\201C" }', false],
  ['.kq-picture { color: red }', false],
])('%s asks for outside pictures: %s', (css, asks) => {
  expect(asksForOutsidePictures(css)).toBe(asks);
});

test("our own look has the user's colour scheme, a theme its own or the dark one", () => {
  const light = { ...settings.get(), colorScheme: 'light' as const };
  const look = { id: 'a', css: '', persisted: true };
  expect(colorScheme({ ...look, id: '' }, light)).toBe('light');
  expect(colorScheme(look, light)).toBe('dark');
  expect(colorScheme({ ...look, colorScheme: 'light' }, settings.get())).toBe('light');
});

test('the theme template has the colours of the look without a theme', async () => {
  const tokens = (file: string) => {
    const css = readFileSync(new URL(file, import.meta.url), 'utf8');
    const ours = css.slice(css.search(/^(:where\()?:root/m));
    return Object.fromEntries(
      [...ours.slice(0, ours.indexOf('\n}')).matchAll(/^ +(--[\w-]+): (.*);/gm)].map(([, name, value]) => [
        name,
        value!.replaceAll("'", '"'),
      ]),
    );
  };
  const template = tokens('../../../src/features/themes/template/theme.css');
  expect(Object.keys(template)).toHaveLength(39);
  const ours = tokens('../styles/tokens.css');
  expect(ours).toMatchObject(template);
  // The text on buttons has the same colour as without a theme.
  vi.stubGlobal('CSSStyleSheet', class {});
  const { textOn } = await import('./colors');
  for (const [text, fill] of [
    ['--kq-on-accent', '--kq-accent'],
    ['--settings-on-accent', '--settings-accent-fill'],
    ['--kq-on-danger', '--kq-danger-solid'],
  ] as const)
    expect(textOn(template[fill]!), fill).toBe(ours[text]);
});
