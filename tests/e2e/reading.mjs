// Finds elements on a page by the texts that users read.
import { until } from './program.mjs';

export const english = { env: { LANG: 'en_GB.UTF-8' } };

// The selector of a channel's or a person's row in the tree.
export const row = (name) => `.tree-row:is([aria-label="${name}"], [aria-label^="${name},"])`;

export const press = (page, name) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click();

export async function write(page, label, text) {
  await page.locator(`::-p-aria([name="${label}"][role="textbox"])`).click();
  await page.keyboard.type(text);
}

export const shows = (page, selector, text) =>
  until(`"${text}" in ${selector}`, () =>
    page
      .evaluate((where, what) => document.querySelector(where)?.innerText.includes(what), selector, text)
      .catch(() => false), // on a busy machine a new window may still be loading
  );

// Stops a page's clock, so that the pointer counts as having moved just now, however slow the machine is. The returned
// function sets the clock going again.
export async function stopClock(page) {
  await page.evaluate(() => {
    const now = performance.now();
    performance.now = () => now;
  });
  return () => page.evaluate(() => void delete performance.now);
}

// The longest time in milliseconds for which the page hung while `during` ran.
export async function longestWait(page, during) {
  let [longest, over] = [0, false];
  const watch = (async () => {
    while (!over) {
      const start = performance.now();
      await page.evaluate(() => new Promise((done) => setTimeout(done)));
      longest = Math.max(longest, Math.round(performance.now() - start));
    }
  })();
  await during().finally(() => (over = true));
  await watch;
  return longest;
}
