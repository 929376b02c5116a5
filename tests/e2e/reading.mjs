// Using a page by what can be read on it.
import { until } from './program.mjs';

export const english = { env: { LANG: 'en_GB.UTF-8' } };

// The selector of a row in the tree.
export const row = (name) => `.tree-row:is([aria-label="${name}"], [aria-label^="${name},"])`;

export const press = (page, name) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click();

export async function write(page, label, text) {
  await page.locator(`::-p-aria([name="${label}"][role="textbox"])`).click();
  await page.keyboard.type(text);
}

export const shows = (page, selector, text) =>
  until(`"${text}" in ${selector}`, () =>
    page.evaluate((where, what) => document.querySelector(where)?.innerText.includes(what), selector, text),
  );
