import assert from 'node:assert/strict';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { load, PageBuffer as Buffer, program, soon } from './page.mjs';

const { default: fs } = await load('shim/fs.js');
const { default: http } = await load('shim/http.js');

// A fake of the plugin's folder. The fake program uses it to answer file calls.
const files = new Map([['a.txt', 'aGFsbG8=']]); // file name -> content in base64 (here "hallo"); null = a folder
const find = (path) => (files.has(path) ? files.get(path) : program.refuse('ENOENT', `ENOENT: '${path}'`));
Object.assign(program.answers, {
  'fs.exists': ({ path }) => files.has(path),
  'fs.stat': ({ path }) => ({
    size: 5,
    mtimeMs: 1000,
    ctimeMs: 2000,
    birthtimeMs: 2000,
    isFile: find(path) !== null,
    isDirectory: find(path) === null,
  }),
  'fs.readFile': ({ path }) => find(path),
  'fs.writeFile': ({ path, data, exclusive }) =>
    exclusive && files.has(path) ? program.refuse('EEXIST') : void files.set(path, data),
  'fs.appendFile': ({ path, data }) => void files.set(path, (files.get(path) ?? '') + data),
  'fs.mkdir': ({ path, recursive }) => {
    if (!files.has(path)) files.set(path, null);
    else if (!recursive || files.get(path) !== null) program.refuse('EEXIST');
  },
  'fs.readdir': ({ path }) =>
    [...files.keys()]
      .filter((name) => name.startsWith(`${path}\\`))
      .map((name) => ({ name: name.slice(path.length + 1), isFile: true, isDirectory: false })),
  'fs.copyFile': ({ from, to, keepExisting }) =>
    void (keepExisting && files.has(to) ? null : files.set(to, find(from))),
});

test('files in all three styles', async () => {
  assert.equal(fs.readFileSync('a.txt', 'utf8'), 'hallo');
  assert.ok(Buffer.isBuffer(fs.readFileSync('a.txt')));
  assert.equal(await fs.promises.readFile('a.txt', { encoding: 'hex' }), '68616c6c6f');
  const read = (path) => new Promise((resolve) => fs.readFile(path, 'utf8', (...result) => resolve(result)));
  assert.deepEqual(await read('a.txt'), [null, 'hallo']);
  assert.equal((await read('b.txt'))[0].code, 'ENOENT');

  assert.throws(() => fs.statSync('b.txt'), { code: 'ENOENT' });
  assert.equal(fs.statSync('b.txt', { throwIfNoEntry: false }), undefined);
  assert.throws(() => fs.accessSync('b.txt'), /^Error: ENOENT: no such file or directory, access 'b.txt'$/);
  await assert.rejects(fs.promises.access('b.txt'), { code: 'ENOENT' });
  assert.equal(fs.statSync('a.txt').mtime.getTime(), 1000);

  assert.equal(fs.mkdirSync('sub', { recursive: true }), 'sub');
  assert.equal(fs.mkdirSync('sub', { recursive: true }), undefined);
  assert.throws(() => fs.mkdirSync('sub'), { code: 'EEXIST' });
  fs.writeFileSync('sub\\x', new Uint8Array([1, 2]).subarray(1));
  assert.equal(files.get('sub\\x'), 'Ag==');
  assert.throws(() => fs.cpSync('sub', 'copy'), { code: 'ERR_FS_EISDIR' });
  fs.cpSync('sub', 'copy', { recursive: true });
  assert.equal(files.get('copy\\x'), 'Ag==');
  assert.equal(fs.readdirSync('copy', { withFileTypes: true })[0].parentPath, 'copy');

  program.asked();
  for (const path of [new URL('file:///C:/a%20b'), 'file:///C:/a%20b']) fs.existsSync(path);
  assert.deepEqual(program.asked(), Array(2).fill(['fs.exists', { path: 'C:/a b' }]));
  fs.existsSync(new URL('./data.json', 'http://x.localhost:9/host/key/plugin/main.js'));
  assert.deepEqual(program.asked(), [['fs.exists', { path: 'C:\\Plugins\\demo\\data.json' }]]);
});

const written = {
  writeFileSync: async (...args) => fs.writeFileSync(...args),
  appendFileSync: async (...args) => fs.appendFileSync(...args),
  'promises.writeFile': fs.promises.writeFile,
  'promises.appendFile': fs.promises.appendFile,
  writeFile: promisify(fs.writeFile),
  appendFile: promisify(fs.appendFile),
  createWriteStream: (path, data, { flag }) =>
    new Promise((resolve, reject) =>
      fs.createWriteStream(path, { flags: flag }).on('finish', resolve).on('error', reject).end(data),
    ),
};
for (const [name, write] of Object.entries(written))
  test(`a flag says what becomes of the old file: ${name}`, async () => {
    files.delete('log');
    await write('log', 'abc', { flag: 'wx' });
    await write('log', 'def', { flag: 'a' });
    for (const flag of ['wx', 'ax+']) await assert.rejects(write('log', 'x', { flag }), { code: 'EEXIST' });
    assert.equal(fs.readFileSync('log', 'utf8'), 'abcdef');
    await write('log', 'new', { flag: 'w' });
    assert.equal(fs.readFileSync('log', 'utf8'), 'new');
  });

test('a copy without force leaves what is there', async () => {
  fs.mkdirSync('from');
  for (const name of ['from\\a', 'from\\b', 'to\\a']) fs.writeFileSync(name, name);
  await fs.promises.cp('from', 'to', { recursive: true, force: false });
  assert.equal(fs.readFileSync('to\\a', 'utf8') + fs.readFileSync('to\\b', 'utf8'), 'to\\afrom\\b');
  fs.cpSync('from\\a', 'to\\a');
  assert.equal(fs.readFileSync('to\\a', 'utf8'), 'from\\a');
});

test('a text that was cut within an emoji arrives', async () => {
  program.asked();
  const name = 'Ann \\ud83d 😀';
  await window.__tkq.rpc('storage.set', { [name.slice(0, -1)]: name });
  assert.deepEqual(program.asked(), [['storage.set', { 'Ann \\ud83d \ufffd': name }]]);
});

test('what is too large is an error with a code', async () => {
  const { rpc, rpcSync } = window.__tkq;
  const file = new Uint8Array((64 << 20) + 1);
  program.asked();
  const tooLarge = { code: 'EIO' };
  assert.throws(() => fs.writeFileSync('a', file), tooLarge);
  await assert.rejects(fs.promises.appendFile('a', file), tooLarge);
  const stream = fs.createWriteStream('a');
  const failed = new Promise((resolve) => stream.on('error', resolve));
  stream.end(file);
  assert.equal((await failed).code, 'EIO');
  const values = Array(4_000_001).fill(0);
  const deep = JSON.parse('['.repeat(130) + ']'.repeat(130));
  for (const given of ['ü'.repeat(51 << 20), values, deep]) {
    assert.throws(() => rpcSync('storage.set', given), tooLarge);
    await assert.rejects(rpc('storage.set', given), tooLarge);
  }
  assert.deepEqual(program.asked(), []);
});

test('streams carry a file whole', async () => {
  const heard = [];
  for await (const part of fs.createReadStream('a.txt', { encoding: 'utf8', start: 1, end: 3 })) assert.equal(part, 'all');
  const reading = fs.createReadStream('a.txt', 'utf8');
  for (const name of ['open', 'data', 'end', 'close']) reading.on(name, (data) => heard.push(data ?? name));
  fs.createReadStream('missing')
    .on('data', () => {})
    .on('error', ({ code }) => heard.push(code));
  await soon();
  assert.deepEqual(heard.sort(), ['ENOENT', 'close', 'end', 'hallo', 'open']);

  const writing = fs.createWriteStream('new');
  writing.write('ab');
  writing.end('c');
  assert.equal(files.get('new'), 'YWJj');
  const given_up = fs.createWriteStream('never');
  given_up.write('ab');
  given_up.destroy();
  assert.ok(!files.has('never'));
  fs.createWriteStream('empty').end();
  assert.equal(files.get('empty'), '');
});

test('a listener that is added late still hears the end of a stream', async () => {
  const heard = [];
  const hear = (stream, name) => stream.on(name, () => heard.push(name));
  hear(fs.createWriteStream('new').end('c'), 'finish');
  const reading = fs.createReadStream('a.txt');
  hear(reading.pipe(fs.createWriteStream('copy')), 'close');
  hear(reading, 'end');
  hear(fs.createReadStream('a.txt').pipe(new http.ServerResponse(() => {})), 'finish');
  await soon();
  assert.deepEqual(heard.sort(), ['close', 'end', 'finish', 'finish']);
});

test("a plugin's server answers the requests that the program forwards", async () => {
  const listening = (server, ...args) => new Promise((resolve) => server.listen(...args, resolve));
  program.answers['http.listen'] = ({ port }) =>
    port === 80 ? program.refuse('EADDRINUSE') : { port: port || 4000 };
  const server = http.createServer((request, response) => {
    if (request.url === '/throws') throw new Error('oh');
    if (request.url === '/file') return fs.createReadStream('a.txt').pipe(response);
    request.body = ''; // many plugins store the request's body in this property
    request.setEncoding('utf8');
    request.on('data', (piece) => (request.body += piece));
    request.on('end', () => {
      response.writeHead(201, 'as I like', { 'X-Number': 7, 'set-cookie': ['a', 'b'] });
      response.write(`${request.method} ${request.body}`);
      response.end('.');
      response.end('twice');
    });
  });
  assert.equal(server.address(), null);
  await listening(server, '4001', '127.0.0.1');
  assert.equal(server.address().port, 4001);

  const ask = async (url, port = 4001) => {
    const answer = await window.__tkq.httpDispatch({
      port,
      method: 'POST',
      url,
      headers: { a: 'b' },
      body: 'aGk=',
    });
    return { ...answer, body: Buffer.from(answer.body, 'base64').toString() };
  };
  assert.deepEqual(await ask('/'), {
    status: 201,
    headers: { 'x-number': 7, 'set-cookie': ['a', 'b'] },
    body: 'POST hi.',
  });
  assert.equal((await ask('/file')).body, 'hallo');
  const { error } = console;
  console.error = () => {};
  assert.deepEqual(await ask('/throws'), { status: 500, headers: {}, body: 'oh' });
  console.error = error;
  assert.equal((await ask('/', 4002)).status, 503);

  const refused = new Promise((resolve) => http.createServer().on('error', resolve).listen({ port: 80 }));
  assert.equal((await refused).code, 'EADDRINUSE');
  await new Promise((resolve) => server.close(resolve));
  assert.equal((await ask('/')).status, 503);
  assert.throws(() => http.get('http://x'), /bitte fetch\(\) verwenden/);
});
