import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

const sheets = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = `${folder}/${entry.name}`;
    return entry.isDirectory() ? sheets(path) : path.endsWith('.css') ? [path] : [];
  });

// Colours, radii and gaps must be tokens, because themes cannot change any other values.
test('colours, radii and gaps are tokens, and every token in use is defined', () => {
  const all = sheets('src').map((path) => ({ path, text: readFileSync(path, 'utf8') }));
  const own = /#[0-9a-f]{3,8}\b|(rgb|hsl)a?\(|(radius|gap): [^;]*\d(px|%|em)/g;
  for (const { path, text } of all) {
    if (!path.endsWith('tokens.css')) expect(text.match(own), path).toBeNull();
    // Each token that a page uses must be defined somewhere. Tokens with a fallback value in `var()` are not
    // checked, because scripts set them while the program runs.
    const unknown = [...text.matchAll(/var\((--[\w-]+)\)/g)].filter(
      ([, name]) => !all.some((each) => each.text.includes(`${name}:`)),
    );
    expect(
      unknown.map(([, name]) => name),
      path,
    ).toEqual([]);
  }
});

test('the pages have the classes that the template for themes describes', () => {
  const pages = readdirSync('src', { recursive: true, encoding: 'utf8' })
    .filter((path) => path.endsWith('.tsx'))
    .map((path) => readFileSync(`src/${path}`, 'utf8'))
    .join();
  const readme = readFileSync('../src/features/themes/template/README.txt', 'utf8');
  const [, classes] = /WO WAS IST([^]*)GRENZEN/.exec(readme)!;
  const missing = [...classes!.matchAll(/\.([a-z-]+)/g)].filter(([, name]) => !pages.includes(name!));
  expect(missing.map(([name]) => name)).toEqual([]);
});
