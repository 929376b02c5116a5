// Takes a screenshot of every window of the built pages, at its first and its smallest size, in both languages and
// colour schemes, and checks the window with axe-core.
//
//   npm run look            all windows; the screenshots go to ui/look/
//   npm run look connect    only windows whose name contains "connect"
//   LANGUAGES='hu fa' npm run look    in these languages instead
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { seriousFindings } from './axe.mjs';
import { close, here, openPage } from './browser.mjs';
import { views } from './views.mjs';

const pictures = join(here, 'look');
mkdirSync(pictures, { recursive: true });

const wanted = process.argv.slice(2);
const languages = process.env.LANGUAGES?.split(' ') ?? ['de', 'en'];
let findings = 0;
for (const { name, hash = '', query = '', sizes, settings, act } of views) {
  if (wanted.length && !wanted.some((each) => name.includes(each))) continue;
  for (const [size, language, colorScheme] of languages.flatMap((language, i) =>
    sizes.map((size) => [size, language, i % 2 ? 'light' : 'dark']),
  )) {
    const at = `${name}-${size.join('x')}-${language}-${colorScheme}`;
    const complain = (text) => (findings++, console.log(`${at}: ${text}`));
    const page = await openPage({
      hash,
      query: `label=${hash.replace(/\?.*/, '') || 'main'}&language=${language}&${query}`,
      size,
      settings: {
        colorScheme,
        firstStartDone: !query.includes('first'),
        nickname: 'Mira',
        activityExplained: true,
        ...settings,
      },
      prepare(page) {
        page.on('pageerror', (error) => complain(error.stack ?? error.message));
        page.on('console', (message) => message.type() === 'error' && complain(message.text()));
      },
    });
    await new Promise((done) => setTimeout(done, 500));
    await act?.(page);
    await page.screenshot({ path: join(pictures, `${at}.png`) });

    (await seriousFindings(page)).forEach(complain);
    // Reports texts that are cut off and have no tooltip with the whole text.
    const cut = await page.evaluate(() =>
      [...document.querySelectorAll('button, h1, h2, label, .kq-window-body, .app-shell')]
        .filter((box) => box.scrollWidth > box.clientWidth + 1 && box.clientWidth > 0 && !box.title)
        .filter((box) => getComputedStyle(box).overflowX !== 'visible')
        .map((box) => `${box.className || box.tagName}: ${box.textContent.slice(0, 40)}`),
    );
    for (const each of cut) complain(`cut off ${each}`);
    await page.close();
  }
}
await close();
console.log(findings ? `${findings} findings` : 'no findings');
process.exitCode = findings ? 1 : 0;
