// Writes two files that a Debian package must contain:
//   copyright      the licence texts of other people's code that becomes part of the program
//   changelog.gz   what is new in this version
// Usage: node scripts/package-docs.mjs <folder> <version of the package> <its maintainer>
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';

const [folder, version, maintainer] = process.argv.slice(2);
const root = fileURLToPath(new URL('..', import.meta.url));

// The text of this licence is on every Debian system, so Debian packages refer to it and do not repeat it.
const shorten = (text) =>
  !/Apache License\s+Version 2\.0/.test(text) || !text.includes('TERMS AND CONDITIONS')
    ? text
    : [
        ...(text.match(/Copyright (\(c\) )?\d{4}.*/gi) ?? []),
        'Apache License, Version 2.0: /usr/share/common-licenses/Apache-2.0',
      ].join('\n');

function noticeOf(place) {
  const { name, version, license, author, main } = JSON.parse(readFileSync(join(place, 'package.json'), 'utf8'));
  if (main === '') return []; // skip packages that contain only types
  const files = readdirSync(place).filter((file) => /^(licen[cs]e|notice|copying)/i.test(file));
  const text = files.map((file) => readFileSync(join(place, file), 'utf8')).join('\n');
  return [[`${name} ${version}`, text || `${license} ${author?.name ?? author ?? ''}`]];
}

const pages = execFileSync('npm', ['ls', '--omit=dev', '--all', '--parseable'], { cwd: join(root, 'ui'), encoding: 'utf8' });
const parts = [
  ['JSON for Modern C++', readFileSync('/usr/share/doc/nlohmann-json3-dev/copyright', 'utf8')],
  ['The runtime of wabt', readFileSync('/usr/share/doc/wabt/copyright', 'utf8')],
  ['RNNoise', readFileSync(join(root, 'src/voice/rnnoise/COPYING'), 'utf8')],
  ...pages.trim().split('\n').slice(1).flatMap(noticeOf),
];
const names = new Map(); // package names by the text of their licence, which several packages may share
for (const [name, text] of parts) {
  const notice = shorten(text).trim();
  names.set(notice, [...(names.get(notice) ?? []), name]);
}
const line = '-'.repeat(80);
writeFileSync(
  join(folder, 'copyright'),
  `Parts of Talvori KQ are the work of others. These are their notices.\n${[...names]
    .map(([notice, all]) => `\n${line}\n${all.join(', ')}\n${line}\n\n${notice}\n`)
    .join('')}`,
);

const notes = readFileSync(join(root, 'locales/release-notes.en.txt'), 'utf8');
const number = version.split('+')[0];
const [, news = ''] = new RegExp(`^${number}:\\n((?:.+\\n)*)`, 'm').exec(notes) ?? [];
if (!news) console.error(`The news of ${number} are missing in locales/release-notes.en.txt.`);
const time = new Date(Number(/\+(\d+)/.exec(version)[1])).toUTCString().replace('GMT', '+0000');
writeFileSync(
  join(folder, 'changelog.gz'),
  gzipSync(
    `talvori-kq (${version}) stable; urgency=medium\n\n${news.replace(/^[-+*!] /gm, '  * ')}\n -- ${maintainer}  ${time}\n`,
    { level: 9 },
  ),
);
