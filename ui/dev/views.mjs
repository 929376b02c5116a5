// What `look.mjs` looks at: each window with its first and its smallest size, in the states that matter.
const main = [[1280, 720], [900, 540]];
const click = (text) => (page) => page.evaluate((wanted) => [...document.querySelectorAll('button')].find((each) => each.textContent.includes(wanted) || each.ariaLabel === wanted).click(), text);

export const views = [
  { name: 'main', sizes: main },
  { name: 'main-alone', query: 'alone', sizes: main },
  { name: 'main-first', query: 'alone&first', sizes: main },
  { name: 'main-menu', sizes: main, act: async (page) => (await page.click('.menu-title'), await new Promise((done) => setTimeout(done, 300))) },
  { name: 'connect', hash: 'connect', sizes: [[660, 150], [560, 140]] },
];
