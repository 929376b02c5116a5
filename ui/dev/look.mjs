// Looks at the built pages in Debian's chromium, with the played backend: a picture of every window at its first
// and its smallest size, in both languages and colour schemes, and what axe-core finds wrong with it.
//
//   npm run look            all windows; pictures go to ui/look/
//   npm run look connect    only those whose name holds "connect"
import { createReadStream, existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { createServer } from 'node:http';
import { extname, join } from 'node:path';
import { build } from 'esbuild';
import puppeteer from 'puppeteer-core';
import { views } from './views.mjs';

const here = new URL('..', import.meta.url).pathname;
const pictures = join(here, 'look');
mkdirSync(pictures, { recursive: true });

const types = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
};
const server = createServer(({ url }, answer) => {
  const path = join(here, 'dist', new URL(url, 'http://x').pathname);
  const file = existsSync(path) && statSync(path).isFile() ? path : join(here, 'dist/index.html');
  answer.setHeader('content-type', types[extname(file)] ?? 'application/octet-stream');
  createReadStream(file).pipe(answer);
});
await new Promise((ready) => server.listen(0, '127.0.0.1', ready));

const { outputFiles } = await build({
  entryPoints: [join(here, 'dev/backend.ts')],
  bundle: true,
  write: false,
  format: 'iife',
});
const backend = outputFiles[0].text;
const axe = readFileSync(join(here, 'node_modules/axe-core/axe.min.js'), 'utf8');
const browser = await puppeteer.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
});

const wanted = process.argv.slice(2);
const quick = process.env.QUICK;
let findings = 0;
for (const { name, hash = '', query = '', sizes, act } of views) {
  if (wanted.length && !wanted.some((each) => name.includes(each))) continue;
  for (const [size, language, scheme] of [
    [sizes[0], 'de', 'dark'],
    [sizes[1], 'de', 'dark'],
    [sizes[0], 'en', 'light'],
    [sizes[1], 'en', 'light'],
  ].slice(0, quick ? Number(quick) : 4)) {
    const page = await browser.newPage();
    const label = hash ? hash.replace(/\?.*/, '') : 'main';
    const at = `${name}-${size.join('x')}-${language}-${scheme}`;
    const complain = (text) => (findings++, console.log(`${at}: ${text}`));
    page.on('pageerror', (error) => complain(error.stack ?? error.message));
    page.on('console', (message) => message.type() === 'error' && complain(message.text()));
    await page.setViewport({ width: size[0], height: size[1] });
    await page.evaluateOnNewDocument(
      `localStorage.setItem('kq.settings', JSON.stringify({ colorScheme: '${scheme}', firstStartDone: ${!query.includes('first')}, nickname: 'Mira' }));${backend}`,
    );
    await page.goto(
      `http://127.0.0.1:${server.address().port}/index.html?label=${label}&language=${language}&${query}#${hash}`,
    );
    await page.waitForSelector('.app-shell, .kq-window');
    await new Promise((done) => setTimeout(done, 500));
    await act?.(page);
    await page.screenshot({ path: join(pictures, `${at}.png`) });
    await page.evaluate(axe);
    const { violations } = await page.evaluate(() => globalThis.axe.run({ resultTypes: ['violations'] }));
    for (const { id, impact, nodes } of violations) {
      const place = nodes
        .map(({ target, any }) => `${target.join(' ')} ${any[0]?.message ?? ''}`)
        .slice(0, 3)
        .join('\n    ');
      if (impact === 'serious' || impact === 'critical') complain(`${impact} ${id}\n    ${place}`);
    }
    // Texts that do not fit, and bodies that scroll sideways.
    const cut = await page.evaluate(() =>
      [...document.querySelectorAll('button, h1, h2, label, .kq-window-body, .app-shell')]
        .filter(
          (box) =>
            box.scrollWidth > box.clientWidth + 1 &&
            box.clientWidth > 0 &&
            getComputedStyle(box).overflowX !== 'visible' &&
            !box.title,
        )
        .map((box) => `${box.className || box.tagName}: ${box.textContent.slice(0, 40)}`),
    );
    for (const each of cut) complain(`cut off ${each}`);
    await page.close();
  }
}
await browser.close();
server.close();
console.log(findings ? `${findings} findings` : 'no findings');
process.exitCode = findings ? 1 : 0;
