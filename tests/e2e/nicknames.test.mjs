// Short names for servers: the user gives a server a name, and others can connect by it.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

// Fakes the service that stores the short names. Clients need a key to change a name, but not to read it.
async function startService(t) {
  const names = new Map();
  const service = createServer(async (request, answer) => {
    const reply = (status, body) => answer.writeHead(status).end(JSON.stringify(body));
    if (request.method === 'GET')
      return reply(200, {
        ok: true,
        items: Object.fromEntries([...names.values()].map((each) => [each.nickname, each])),
      });
    const { action, ...wish } = JSON.parse((await request.toArray()).join(''));
    if (request.headers['x-forum-auth'] !== 'secret') return reply(403, { error: 'Who are you?' });
    if (action === 'create') names.set(names.size + 1, { id: names.size + 1, ...wish });
    if (action === 'update') names.set(wish.id, wish);
    if (action === 'delete') names.delete(wish.id);
    return reply(200, { ok: true, items: [...names.values()], max: 3, expiry_days: 10 });
  }).listen(0, '127.0.0.1');
  await once(service, 'listening');
  t.after(() => service.close());
  return `http://127.0.0.1:${service.address().port}`;
}

test('a server gets a name, and is found by it', async (t) => {
  const server = await startServer(t);
  const [host, port] = server.address.split(':');
  const nicknames = await startService(t);
  const start = async (files) => {
    const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
    mkdirSync(join(home, 'kq'));
    for (const [name, content] of Object.entries(files)) writeFileSync(join(home, 'kq', name), JSON.stringify(content));
    const program = await startProgram(t, { home });
    const page = await program.page('main');
    return { program, ask: (channel, payload) => ipc(page, channel, payload) };
  };
  const settings = { services: { nicknames } };
  const owner = await start({ 'settings.json': settings, 'forum.json': { token: 'secret' } });
  const visitor = await start({ 'settings.json': settings });
  const harbour = { nickname: 'harbour', host, port, targetType: 'ip' };

  assert.match((await visitor.ask('server-nicknames:create', harbour)).error, /Forum-Login/);
  assert.match((await visitor.ask('connection:connect', { address: 'harbour', nickname: 'Bob' })).error, /harbour/);
  const { items, max } = await owner.ask('server-nicknames:create', harbour);
  assert.deepEqual([items, max], [[{ id: 1, ...harbour, port: Number(port) }], 3]);
  assert.equal(await visitor.ask('connection:connect', { address: 'harbour', nickname: 'Bob' }), 'connected');

  await owner.ask('server-nicknames:update', { id: 1, ...harbour, nickname: 'haven' });
  assert.equal((await visitor.ask('server-nicknames:resolve', { nickname: 'Haven' })).host, host);
  assert.deepEqual((await owner.ask('server-nicknames:delete', { id: 1 })).items, []);
  await until(
    'the end of the name',
    async () => (await owner.ask('server-nicknames:resolve', { nickname: 'haven' })).error,
  );
  assert.doesNotMatch(owner.program.output, /secret/);
});
