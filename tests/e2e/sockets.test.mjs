// Web pages in the preview try to open sockets to names that lead to the home network.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { fileURLToPath } from 'node:url';
import { testOutside } from './outside.mjs';
import { ipc, startProgram, until } from './program.mjs';

testOutside('only pages from the home network open sockets into it', fileURLToPath(import.meta.url), async (t, site) => {
  const opened = [];
  const port = 8123;
  for (const number of [site.number, '127.0.0.1']) {
    const server = createServer(({ method, headers }, answer) => {
      if (method === 'POST') opened.push(headers.host);
      answer.setHeader('Content-Type', 'text/html').end();
    });
    server.on('upgrade', ({ headers }, socket) => {
      opened.push(headers.host);
      socket.destroy();
    });
    await once(server.listen(port, number), 'listening');
    t.after(() => server.close());
  }
  appendFileSync('/etc/hosts', `${site.number} elsewhere.example\n127.0.0.1 lamp.example router.example door.example\n`);
  const program = await startProgram(t);
  const main = await program.page('main');
  const openSockets = async (from, ...hosts) => {
    const address = `http://${from}:${port}/`;
    await ipc(main, 'app:open-url-preview', { url: address });
    const page = await program.pageAt(address);
    opened.length = 0;
    for (const host of hosts)
      await page.evaluate((to) => new Promise((closed) => (new WebSocket(to).onclose = closed)), `ws://${host}:${port}`);
    return opened.map((host) => host.split(':')[0]);
  };
  const outside = [site.name, 'elsewhere.example'];
  assert.deepEqual(await openSockets(site.name, ...outside, 'lamp.example'), outside);
  assert.deepEqual(await openSockets('router.example', 'router.example'), ['router.example']);

  // A page from the internet may link to the home network, but must not send a form there.
  for (const [kind, host] of Object.entries({ form: 'door.example', a: 'router.example' })) {
    await openSockets(site.name);
    const page = await program.pageAt(`http://${site.name}`);
    await page.waitForSelector('body'); // its address changes before it has loaded
    await page.evaluate((kind, to) => {
      const way = Object.assign(document.createElement(kind), { href: to, action: to, method: 'post' });
      document.body.append(way);
      setTimeout(() => (kind === 'form' ? way.submit() : way.click()));
    }, kind, `http://${host}:${port}/`);
    await until('the next page', () => !page.url().includes(site.name));
  }
  await program.pageAt('http://router.example');
  assert.deepEqual(opened, []);

  // The name "elsewhere.example" now leads to the home network, and no longer to the internet. The program must
  // notice that when it opens the next preview.
  writeFileSync('/etc/hosts', readFileSync('/etc/hosts', 'utf8').replace(/.* elsewhere/, '127.0.0.1 elsewhere'));
  await program.closeWindow('router.example');
  await until('the end of the preview', () => program.windows().length === 1);
  assert.deepEqual(await openSockets('elsewhere.example', 'elsewhere.example'), ['elsewhere.example']);
  assert.deepEqual(await openSockets(site.name, 'elsewhere.example', 'router.example', 'lamp.example'), []);
});
