// What `look.mjs` looks at: each window with its first and its smallest size, in the states that matter.
const main = [
  [1280, 720],
  [900, 540],
];

export const views = [
  { name: 'main', sizes: main },
  { name: 'main-alone', query: 'alone', sizes: main },
  { name: 'main-first', query: 'alone&first', sizes: main },
  {
    name: 'main-menu',
    sizes: main,
    act: async (page) => (
      await page.click('.menu-title'),
      await new Promise((done) => setTimeout(done, 300))
    ),
  },
  ...['general', 'microphone', 'playback', 'hotkeys', 'whisper'].map((page) => ({
    name: `settings-${page}`,
    hash: `settings?page=${page}`,
    sizes: [
      [1100, 720],
      [900, 520],
    ],
  })),
  {
    name: 'settings-whisper-edit',
    hash: 'settings?page=whisper',
    sizes: [
      [1100, 720],
      [900, 520],
    ],
    act: (page) => page.click('.settings-page > .kq-btn'),
  },
  {
    name: 'connect',
    hash: 'connect',
    sizes: [
      [660, 150],
      [560, 140],
    ],
  },
  {
    name: 'profiles',
    hash: 'profiles',
    sizes: [
      [960, 640],
      [780, 520],
    ],
  },
  {
    name: 'profile-create',
    hash: 'profile-create',
    sizes: [
      [480, 280],
      [420, 240],
    ],
  },
  {
    name: 'channel-edit',
    hash: 'channel-edit?mode=create&parentChannelId=ch-4&connectionId=c1',
    sizes: [
      [680, 460],
      [560, 340],
    ],
  },
  {
    name: 'channel-tree',
    hash: 'channel-tree',
    sizes: [
      [340, 620],
      [260, 360],
    ],
  },
  {
    name: 'poke',
    hash: 'poke-received',
    sizes: [
      [420, 148],
      [320, 120],
    ],
  },
  {
    name: 'favorites',
    hash: 'dialog/favorites',
    sizes: [
      [860, 620],
      [680, 460],
    ],
  },
  {
    name: 'spatial',
    hash: 'dialog/spatial-3d',
    sizes: [
      [760, 600],
      [600, 460],
    ],
  },
  {
    name: 'about',
    hash: 'dialog/about',
    sizes: [
      [680, 640],
      [560, 480],
    ],
  },
  {
    name: 'changelog',
    hash: 'dialog/changelog',
    sizes: [
      [780, 680],
      [560, 420],
    ],
  },
];
