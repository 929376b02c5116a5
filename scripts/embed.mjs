// Packs folders of files into the program: node scripts/embed.mjs <out.S> <folder>[=<path in the program>]...
//
// Writes an assembly file with every file compressed by brotli, and the table that src/desktop/assets.h reads.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, constants } from 'node:zlib';

const [output, ...folders] = process.argv.slice(2);
// the cache: compressed files by the hash of their content, so that only changed files are compressed again
const store = join(dirname(output), 'packed');
mkdirSync(store, { recursive: true });

const filesBelow = (folder) =>
  readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    return entry.isDirectory() ? filesBelow(path) : [path];
  });

const compress = promisify(brotliCompress);
async function pack(file) {
  const content = readFileSync(file);
  const packed = join(store, createHash('sha256').update(content).digest('hex'));
  if (!existsSync(packed)) {
    // Sounds are compressed less than other files. The highest level would take a minute for them, and make the
    // result only a sixth smaller.
    const quality = file.endsWith('.wav') ? 5 : 11;
    writeFileSync(packed, await compress(content, {
      params: { [constants.BROTLI_PARAM_SIZE_HINT]: content.length, [constants.BROTLI_PARAM_QUALITY]: quality },
    }));
  }
  return packed;
}

const files = new Map();
for (const folder of folders) {
  const [source, place = ''] = folder.split('=');
  for (const file of filesBelow(source)) files.set(`${place}/${relative(source, file)}`, pack(file));
}
// The paths are sorted by their bytes, because the program finds a file by binary search.
const paths = [...files.keys()].sort((a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b)));

const data = [];
const table = [];
for (const [index, path] of paths.entries()) {
  data.push(`path_${index}: .asciz ${JSON.stringify(path)}`, `begin_${index}: .incbin ${JSON.stringify(await files.get(path))}`, `end_${index}:`);
  table.push(`  .quad path_${index}, begin_${index}, end_${index}`);
}
writeFileSync(output, `.section .rodata
${data.join('\n')}
.section .data.rel.ro, "aw"
.balign 8
.globl kq_packed_files
kq_packed_files:
${table.join('\n')}
.globl kq_packed_files_end
kq_packed_files_end:
.section .note.GNU-stack, "", %progbits
`);
