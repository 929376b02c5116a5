// Tests which of the user's identities and names a server gets to see.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

test('the identity of a favourite is used on its server, and nowhere else', async (t) => {
  const [group, friends] = [await startServer(t), await startServer(t)];
  const program = await startProgram(t, english);
  const page = await program.page('main');
  const usual = await ipc(page, 'identity:get-active');
  const anon = await ipc(page, 'identity:create', { name: 'Anon' });
  const favorite = { id: '', label: 'Group', address: group.address, nickname: 'Nobody', identityId: anon.id };
  await ipc(page, 'bookmarks:save', favorite);
  const idOf = (name) =>
    until(name, async () => {
      const [server] = await ipc(page, 'connection:get-tree');
      return server?.children.flatMap(({ children }) => children).find((each) => each.name === name)?.meta.uid;
    });

  await page.locator('::-p-xpath(//button[.="Favorites"])').click();
  await page.locator('::-p-aria([name="Group"][role="menuitem"])').click();
  assert.equal(await idOf('Nobody'), anon.uniqueId);
  await program.startAgain(`tkqserver://${friends.address}?nickname=Mira`);
  await shows(page, '.dialog', 'Connect to this server?');
  await page.locator('.dialog .kq-btn-primary').click();
  assert.equal(await idOf('Mira'), usual.uniqueId);
});

test('the user reconnects with the name chosen on that server', async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await shows(page, '.voice-dock', 'Mira · Lobby');
  await ipc(page, 'connection:set-own-nickname', { nickname: 'Nobody' });
  await shows(page, '.voice-dock', 'Nobody · Lobby');
  await press(page, 'Add server to favorites');
  const [favorite] = await until('the favourite', async () => {
    const list = await ipc(page, 'bookmarks:list');
    return list.length > 0 && list;
  });
  assert.equal(favorite.nickname, 'Nobody');

  const self = Number((await page.$eval('.tree-row.self', ({ id }) => id)).match(/u-(\d+)/)[1]);
  await ipc(page, 'connection:kick-client', { clientId: self, reasonId: 5, reason: 'Too loud' });
  await page.locator('.dialog ::-p-text(Connect again)').click();
  await shows(page, '.voice-dock', 'Nobody · Lobby');
});
