import assert from 'node:assert/strict';
import { test } from 'node:test';
import { load, PageBuffer as Buffer, pageProcess, program, soon } from './page.mjs';

const { default: path } = await load('shim/path.js');
const { default: url } = await load('shim/url.js');
const { default: util } = await load('shim/util.js');
const { default: EventEmitter, once } = await load('shim/events.js');
const { default: crypto } = await load('shim/crypto.js');
const { createRequire, builtinModules } = await load('shim/module.js');

const table = (name, cases, run) =>
  test(name, () => {
    for (const [wanted, ...input] of cases) assert.deepEqual(run(...input), wanted, JSON.stringify(input));
  });

table(
  'paths of both kinds of systems',
  [
    ['C:\\a\\c\\', 'win32', 'normalize', 'c:/a//b/../c/'],
    ['\\\\server\\share\\x', 'win32', 'normalize', '//server/share/y/../x'],
    ['..\\x', 'win32', 'normalize', 'a/../../x'],
    ['C:x', 'win32', 'normalize', 'c:x'],
    ['.', 'posix', 'normalize', ''],
    ['/x', 'posix', 'normalize', '//../x'],
    ['.', 'win32', 'join', '', ''],
    ['a\\b', 'win32', 'join', 'a', '', 'b'],
    ['C:\\Plugins\\demo\\sub\\a.txt', 'win32', 'resolve', 'sub', 'a.txt'],
    ['C:\\', 'win32', 'resolve', 'x', 'c:\\'],
    ['D:\\x', 'win32', 'resolve', 'D:\\x\\'],
    ['C:\\a', 'win32', 'dirname', 'C:\\a\\b\\'],
    ['.', 'posix', 'dirname', 'a'],
    ['/', 'posix', 'dirname', '/a'],
    ['b', 'win32', 'basename', 'C:/a/b.txt', '.txt'],
    ['.txt', 'posix', 'basename', '.txt', '.txt'],
    ['', 'posix', 'extname', '.profile'],
    ['.gz', 'posix', 'extname', 'a.tar.gz'],
    ['', 'win32', 'relative', 'C:\\A', 'c:\\a'],
    ['..\\..\\x', 'win32', 'relative', 'C:\\a\\b', 'C:\\x'],
    ['D:\\x', 'win32', 'relative', 'C:\\a', 'D:\\x'],
    [{ root: '/', dir: '/a', base: 'b.c', ext: '.c', name: 'b' }, 'posix', 'parse', '/a/b.c'],
    ['C:\\b.c', 'win32', 'format', { root: 'C:\\', dir: 'C:\\', name: 'b', ext: '.c' }],
    [true, 'win32', 'isAbsolute', '\\x'],
    [false, 'win32', 'isAbsolute', 'C:x'],
  ],
  (kind, name, ...args) => path[kind][name](...args),
);

table(
  'bytes as text and back',
  [
    ['3q2+7w==', 'deadbeef', 'hex', 'base64'],
    ['-_8', '+/8', 'base64', 'base64url'],
    ['+/8=', '-_8', 'base64', 'base64'],
    ['ab', 'abc', 'hex', 'hex'],
    ['00', 'zz', 'hex', 'hex'],
    ['c3a4', 'ä', 'never heard of', 'hex'],
    ['e4', 'ä', 'latin1', 'hex'],
    ['\ufffd', 'ff', 'hex', 'utf8'],
  ],
  (text, from, to) => Buffer.from(text, from).toString(to),
);

test('buffers copy where they should', () => {
  const whole = Buffer.from([1, 2, 3, 260]);
  whole.slice(0, 2)[0] = 9;
  assert.deepEqual(whole.toJSON(), { type: 'Buffer', data: [1, 2, 3, 4] });
  whole.subarray(1)[0] = 9;
  assert.equal(whole[1], 9);
  assert.deepEqual([...Buffer.concat([whole, whole], 6)], [1, 9, 3, 4, 1, 9]);
  assert.deepEqual([...Buffer.concat([whole], 5)], [1, 9, 3, 4, 0]);
  assert.ok(Buffer.from(whole.toJSON()).equals(whole));
  assert.throws(() => Buffer.from(7), /unsupported value/);
  const numbers = Buffer.from('fffe0102', 'hex');
  assert.deepEqual([numbers.readUInt32LE(0), numbers.readUInt32BE(0)], [0x0201feff, 0xfffe0102]);
  assert.deepEqual([numbers.readInt16LE(0), numbers.readUInt16BE(0)], [-257, 0xfffe]);
  assert.equal(Buffer.alloc(3).write('äöü', 1), 2);
});

test('events reach those who listened when they were sent', async () => {
  const emitter = new EventEmitter();
  const heard = [];
  emitter.once('x', (value) => {
    heard.push(value);
    emitter.on('x', () => heard.push('later'));
    throw new Error('only logged');
  });
  emitter.on('x', () => heard.push('also'));
  const { error } = console;
  console.error = () => heard.push('error');
  assert.equal(emitter.emit('x', 1), true);
  console.error = error;
  assert.deepEqual(heard, [1, 'error', 'also']);
  emitter.emit('x', 2);
  assert.deepEqual(heard.slice(3), ['also', 'later']);
  assert.equal(emitter.emit('y'), false);
  assert.throws(() => emitter.emit('error', 'bad'), /bad/);
  emitter.once('error', () => {});
  assert.ok(emitter.emit('error', 'bad'));

  // Old scripts inherit from `EventEmitter` with `util.inherits`, and never call its constructor.
  function Old() {}
  util.inherits(Old, EventEmitter);
  assert.equal(new Old().on('x', () => {}).listenerCount('x'), 1);

  const next = once(emitter, 'z');
  emitter.emit('z', 1, 2);
  assert.deepEqual(await next, [1, 2]);
  const failing = once(emitter, 'z');
  emitter.emit('error', new Error('no'));
  await assert.rejects(failing, /no/);
});

test('addresses of files', () => {
  const own = 'http://x.localhost:9/host/key/plugin/';
  assert.equal(url.fileURLToPath(`${own}dist/a%20b.js?v=1`), 'C:\\Plugins\\demo\\dist\\a b.js');
  assert.equal(url.fileURLToPath('file:///C:/x/y.txt'), 'C:\\x\\y.txt');
  assert.throws(() => url.fileURLToPath('http://elsewhere/x'), { code: 'ERR_INVALID_URL_SCHEME' });
  assert.equal(url.pathToFileURL('C:\\a b#c').href, 'file:///C:/a%20b%23c');
  assert.equal(url.parse('/a?b=c').path, '/a?b=c');
});

test('functions with callbacks as promises, also timers', { timeout: 5000 }, async () => {
  const half = (value, done) => (value % 2 ? done(new Error('odd')) : done(null, value / 2));
  assert.equal(await util.promisify(half)(4), 2);
  await assert.rejects(util.promisify(half)(3), /odd/);
  assert.equal(await util.promisify(setTimeout)(5, 'later'), 'later');
  assert.equal(await util.promisify(setImmediate)('soon'), 'soon');
});

test('the rest of Node', () => {
  assert.equal(util.format('%s %d %j %% %s', 'a', 2.7, { b: 1 }), 'a 2 {"b":1} % %s');
  assert.equal(util.format('a', 'b', [1]), 'a b [1]');
  assert.equal(util.format({ a: 1 }, 2), '{"a":1} 2');

  program.answers['host.hash'] = ({ alg, data }) => `${data.replace(/=/g, '')}${alg === 'sha256' ? '' : '!'}`;
  program.asked();
  const digest = crypto.createHash('sha256').update('a').update(Buffer.from('b')).digest('latin1');
  assert.equal(digest, 'ab');
  assert.equal(crypto.randomBytes(70_000).length, 70_000);
  assert.throws(() => crypto.createHmac(), /crypto.createHmac ist in Talvori KQ-Plugins nicht verfügbar/);

  const require = createRequire('anything');
  assert.equal(require('node:path'), path);
  assert.equal(require('events').EventEmitter, EventEmitter);
  assert.equal(require('process'), pageProcess);
  assert.throws(() => require('net'), { code: 'MODULE_NOT_FOUND', message: /^Modul "net" ist/ });
  assert.equal(
    builtinModules.join(),
    'fs,fs/promises,path,http,crypto,url,os,util,buffer,events,process,electron',
  );

  assert.equal(pageProcess.cwd(), 'C:\\Plugins\\demo');
  assert.deepEqual(pageProcess.argv, ['talvori-kq', 'demo']);
  const [, nanoseconds] = pageProcess.hrtime();
  assert.ok(nanoseconds >= 0 && nanoseconds < 1e9);
});

test('calls of the same moment share a message, and each gets its own answer', async () => {
  const { rpc, rpcSync } = window.__tkq;
  await soon();
  program.answers.echo = (args) => args;
  program.answers.bad = () => program.refuse('EACCES', 'no entry');
  program.messages = 0;
  const answers = Promise.all([
    rpc('echo', 1),
    rpc('echo', { a: undefined }),
    rpc('bad').catch((error) => error),
  ]);
  const [first, second, refused] = await answers;
  assert.deepEqual([first, second, refused.code, refused.message], [1, {}, 'EACCES', 'no entry']);
  assert.equal(program.messages, 1);
  await Promise.all([rpc('echo', 'x'.repeat(1 << 20)), rpc('echo', 'y')]);
  assert.equal(program.messages, 3);
  assert.throws(() => rpcSync('bad'), { code: 'EACCES' });
  program.garbled = '<html>';
  assert.throws(() => rpcSync('echo'), /Plugin-Bridge: ungültige Antwort \(200\)/);
  program.garbled = undefined;
});
