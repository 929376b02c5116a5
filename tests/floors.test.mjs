// Checks the dependencies between the parts of the code. The tables in docs/house.md and ui/README.md list the parts:
// each part may only use parts that stand above it. There must be no cycles. Each part of the backend must also list
// all parts that it uses in its CMakeLists.txt.
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';

const house = fileURLToPath(new URL('..', import.meta.url));
const read = (file) => readFileSync(join(house, file), 'utf8');
const filesIn = (folder, kind) =>
  readdirSync(join(house, folder), { recursive: true }).filter((file) => kind.test(file) && !file.includes('.test.'));
const found = (text, pattern) => [...text.matchAll(pattern)].map(([, first]) => first);

// Finds dependencies that are not allowed. Each pair in `uses` means that the first part of the program uses the
// second one. The table in the file `page` lists the parts: each part may only use parts from its own row or from
// rows above it. Parts from the same row must not use each other in a cycle.
function wrong(uses, page) {
  const floors = found(read(page), /^\| `(\w+)(?:\/|\.tsx?)` /gm);
  const rise = ([who, whom]) => floors.indexOf(whom.split(/[/.]/)[0]) - floors.indexOf(who.split(/[/.]/)[0]);
  const beside = uses.filter((each) => rise(each) === 0 && each[0] !== each[1]);
  function leads(from, to, seen = new Set()) {
    if (from === to) return true;
    if (seen.has(from)) return false;
    seen.add(from);
    return beside.some(([who, whom]) => who === from && leads(whom, to, seen));
  }
  const faults = [...uses.filter((each) => rise(each) > 0), ...beside.filter(([who, whom]) => leads(whom, who))];
  return [...new Set(faults.map((each) => each.join(' uses ')))];
}

test('no file of the pages uses one below it', () => {
  const uses = filesIn('ui/src', /\.tsx?$/).flatMap((file) =>
    found(read(`ui/src/${file}`), /(?:from|import|import\() ?'(\.[^']*)'/g)
      .map((path) => join(dirname(file), path))
      .flatMap((path) => ['.ts', '.tsx', '/index.ts'].map((end) => path + end))
      .filter((path) => existsSync(join(house, 'ui/src', path)))
      .map((path) => [file, path]),
  );
  const room = (file) => /^features\/[^/]+|^\w+/.exec(file)[0];
  assert.deepEqual(wrong(uses, 'ui/README.md'), []);
  assert.deepEqual(wrong(uses.map((each) => each.map(room)), 'ui/README.md'), []);
});

test('no room of the backend uses one below it, or one that it does not name', () => {
  const uses = filesIn('src', /\/.*\.(cpp|h)$/).flatMap((file) =>
    found(read(`src/${file}`), /^#include "(.*)\/[^/"]*"/gm).map((room) => [dirname(file), room]),
  );
  assert.deepEqual(wrong(uses, 'docs/house.md'), []);
  const names = (room) => found(read(`src/${room}/CMakeLists.txt`), /^kq_room\(([^)]*)/gm).join().split(/\s+/);
  const unnamed = uses.filter(([who, whom]) => who !== whom && !names(who).includes(whom));
  assert.deepEqual([...new Set(unnamed.map((each) => each.join(' uses ')))], []);
});
