// Windows open fast because a hidden page is always preloaded (`#waiting`), and the next window takes it.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, shell, startProgram, until } from './program.mjs';
import { english, shows } from './reading.mjs';

const address = 'kq://app/index.html#waiting';

async function start(t) {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  const waiting = () =>
    until('a page that is ready', async () => {
      // finds the preloaded page again at each try, since the program may have reloaded it
      const page = await program.pageAt(address);
      return (await page.evaluate(() => document.documentElement.dataset.scheme).catch(() => null)) && page;
    });
  const open = (page) => ipc(main, 'app:open-settings-window', { page });
  return { program, main, waiting, open };
}

test('a new window takes the waiting page, which shows the current settings', async (t) => {
  const { program, main, waiting, open } = await start(t);
  const page = await waiting();
  assert.equal(await page.evaluate(() => window.kq.label), undefined);
  assert.deepEqual(await shell(main, 'window|get_all_windows'), ['main']);
  assert.equal(program.windows().length, 1);

  await ipc(main, 'app:patch-view-preferences', { language: 'nl', colorScheme: 'light', nickname: 'Mira' });
  await ipc(main, 'app:sync-application-language', { language: 'nl' });
  await open('hotkeys');
  await shows(page, 'h1', 'Instellingen');
  assert.deepEqual(
    await page.evaluate(() => [window.kq.label, location.hash, document.documentElement.dataset.scheme]),
    ['settings', '#settings?page=hotkeys', 'light'],
  );
  await program.window('Instellingen');

  // The preloaded page now belongs to the settings window. It must get events, and after a reload it must show the
  // settings again.
  await ipc(main, 'app:sync-application-language', { language: 'en' });
  await shows(page, 'h1', 'Settings');
  await page.reload();
  await shows(page, 'h1', 'Instellingen');
  assert.notEqual(await waiting(), page); // a new page is preloaded for the next window
});

test('the settings stay on the page that the user has chosen, until another one is requested', async (t) => {
  const { program, main, open } = await start(t);
  await open('plugins');
  const page = await program.page('settings');
  await page.locator('#tab-general').click();
  await ipc(main, 'app:patch-view-preferences', { language: 'nl' });
  await ipc(main, 'app:sync-application-language', { language: 'nl' });
  await shows(page, 'h2', 'Algemeen');
  await open('plugins'); // requests the settings page "Plug-ins" again, so the window must leave the page "General"
  await shows(page, 'h2', 'Plug-ins');
});

test('windows open without a waiting page, too', async (t) => {
  const { program, main, waiting, open } = await start(t);
  const crash = async (page) => void (await page.createCDPSession()).send('Page.crash').catch(() => {});
  await crash(await waiting());
  await open();
  // The page may crash only now that it belongs to the window, and is loaded again then.
  await until('the settings', async () => (await program.page('settings')).$('.kq-window').catch(() => null));

  // Several windows open at once. Only one of them can use the preloaded page, but all of them must appear.
  await waiting();
  const views = ['favorites', 'contacts', 'about', 'changelog', 'client-log', 'invite-friend', 'problem-report'];
  await Promise.all(views.map((view) => ipc(main, 'app:open-dialog-window', { view })));
  for (const view of views) await (await program.page(`dialog-${view}`)).waitForSelector('.kq-window h1');
  await until('all windows', () => program.windows().length === views.length + 2);
});

test('a window that is closed at once leaves a page for the next one', async (t) => {
  const { main, waiting, open } = await start(t);
  await waiting();
  await open();
  await shell(main, 'window|close', { label: 'settings' });
  await waiting();
});
