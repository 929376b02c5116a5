// What `look.mjs` looks at: each window with its first and its smallest size, in the states that matter.
const main = [[1280, 720], [900, 540]];

export const views = [
  { name: 'main', sizes: main },
  { name: 'main-alone', query: 'alone', sizes: main },
  { name: 'main-first', query: 'alone&first', sizes: main },
  { name: 'main-menu', sizes: main, act: async (page) => (await page.click('.menu-title'), await new Promise((done) => setTimeout(done, 300))) },
  ...['general', 'microphone', 'playback', 'hotkeys', 'whisper'].map((page) => ({ name: `settings-${page}`, hash: `settings?page=${page}`, sizes: [[1100, 720], [900, 520]] })),
  { name: 'settings-whisper-edit', hash: 'settings?page=whisper', sizes: [[1100, 720], [900, 520]], act: (page) => page.click('.settings-page > .kq-btn') },
  { name: 'connect', hash: 'connect', sizes: [[660, 150], [560, 140]] },
];
