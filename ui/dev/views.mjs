// The list of windows for `look.mjs`: each with its first and its smallest size, in the states that matter.
import { readdirSync, readFileSync } from 'node:fs';

const locales = new URL('../../locales/', import.meta.url);
const texts = (file) => JSON.parse(readFileSync(new URL(file, locales), 'utf8'));
const languages = readdirSync(locales)
  .filter((file) => file.endsWith('.json'))
  .map(texts);
const shown = () => new Promise((done) => setTimeout(done, 400));
const emit = (event, value) => async (page) => {
  await page.evaluate((...args) => window.played.emit(...args), event, value);
  await shown();
};
const click = (selector) => async (page) => {
  await page.click(selector);
  await shown();
};
const voice = (part) => async (page) => {
  const state = await page.evaluate(() => window.kq.ipc('voice:get-state', null));
  await emit('voice:on-state-changed', { ...state, ...part })(page);
};
// Opens the context menu of a row and clicks a menu entry. `key` is the translation key of the entry's text.
const choose = (row, key) => async (page) => {
  await page.evaluate(
    (labels) => {
      window.played.answers['context-menu:show'] = ({ items }) =>
        items.find(({ label }) => labels.includes(label)).id;
    },
    languages.map((each) => each[key]),
  );
  await page.click(`#row-${row}`, { button: 'right' });
  await shown();
};
const type = (keys, text) => async (page) => {
  for (const key of keys) await page.keyboard.down(key);
  for (const key of keys) await page.keyboard.up(key);
  await shown();
  await page.keyboard.type(text);
  await shown();
};
const visitors = async (page) => {
  for (const [i, author] of ['Bo', 'Rasmus', 'Ida'].entries()) {
    const message = {
      id: author,
      channelId: `pm-uid-${author}`,
      timestamp: Date.now(),
      author,
      text: 'Hej',
      connectionId: 'c1',
    };
    await emit('chat:on-message', {
      ...message,
      authorUid: author,
      authorClid: 50 + i,
      targetMode: 1,
      own: false,
    })(page);
  }
};
const typing = async (page) => {
  await click('.chat-tab.private button')(page);
  const who = { connectionId: 'c1', clientId: 2, uniqueId: 'uid/2=', nickname: 'Jonas Weidenfeller' };
  await emit('connection:on-private-chat-status', { ...who, status: 'composing' })(page);
};
const pointAt = (selector) => async (page) => {
  await page.hover(selector);
  await shown();
};
const led = emit('voice:on-spatial-changed', {
  pluginLocked: true,
  enabled: true,
  plugins: ['Star Miners'],
  listener: { x: 100, z: 40, yawDeg: 30 },
  clients: [2, 3, 4, 5].map((clientId, i) => ({
    clientId,
    pose: { x: 92 + 6 * i, z: 50 - 7 * i * (i % 2), alive: i < 3 },
  })),
});
const rightToLeft = (page) => page.evaluate(() => void (document.documentElement.dir = 'rtl'));

const main = (name, more = {}) => ({
  name: `main${name && `-${name}`}`,
  sizes: [
    [1280, 720],
    [900, 540],
  ],
  ...more,
});
const settings = (page, more = {}) => ({
  name: `settings-${page}`,
  hash: `settings?page=${page}`,
  sizes: [
    [1100, 720],
    [900, 520],
  ],
  ...more,
});
const view = (name, hash, first, smallest) => ({ name, hash, sizes: [first, smallest] });

const channelEdit = (channel, group, name = group) => ({
  ...view(
    `channel-edit-${name}`,
    `channel-edit?mode=edit&channelId=${channel}&name=Vortrag&connectionId=c1`,
    [680, 460],
    [560, 340],
  ),
  act: click(`[role=tab]:nth-child(${group})`),
});

const people = encodeURIComponent(JSON.stringify([{ uid: 'uid/2=', name: 'Jonas Weidenfeller' }]));
const tool = (mode, size = [900, 640]) =>
  view(`admin-${mode}`, `dialog/admin-tool?connectionId=c1&mode=${mode}&people=${people}`, size, [600, 420]);
const lists = [
  view('admin-bans', 'dialog/ban-list?connectionId=c1', [980, 640], [680, 420]),
  view('admin-clients', 'dialog/client-db?connectionId=c1', [980, 640], [680, 420]),
  view('admin-keys', 'dialog/privilege-keys?connectionId=c1', [900, 620], [640, 420]),
  view('admin-queries', 'dialog/query-manage?connectionId=c1', [820, 600], [600, 420]),
  ...['inbox', 'serverLog', 'complaints', 'tempPasswords', 'permissionOverview'].map((mode) => tool(mode)),
];
const pressTool = (at) => async (page) => {
  const tools = await page.$$('.table-tools .kq-btn');
  await tools[at - 1].click();
  await shown();
};
const inFirstRow = (act) => async (page) => {
  await click('.table-body [role=row]')(page);
  await act?.(page);
};
const administration = [
  ...lists,
  ...lists.map((each) => ({ ...each, name: `${each.name}-empty`, query: 'empty' })),
  { ...lists[0], name: 'admin-ban-new', act: pressTool(1) },
  { ...lists[0], name: 'admin-ban-one', act: inFirstRow(pressTool(3)) },
  { ...lists[0], name: 'admin-ban-undo', act: inFirstRow(pressTool(4)) },
  { ...lists[1], name: 'admin-clients-found', act: async (page) => page.type('[type=search]', 'guest 23') },
  { ...lists[1], name: 'admin-channel-group', act: inFirstRow(pressTool(3)) },
  { ...lists[2], name: 'admin-key-new', act: pressTool(1) },
  { ...lists[2], name: 'admin-key-edit', act: inFirstRow(pressTool(3)) },
  { ...tool('inbox'), name: 'admin-letter', act: inFirstRow(pressTool(1)) },
  { ...tool('tempPasswords'), name: 'admin-password-new', act: pressTool(1) },
  tool('complaintForm', [620, 520]),
  tool('offlineMessageForm', [620, 520]),
  view('admin-key-use', 'dialog/privilege-key-use?connectionId=c1', [520, 340], [440, 280]),
];

const permissions = (name, hash, more = {}) => ({
  ...view(`permissions-${name}`, `permission-editor?connectionId=c1&${hash}`, [1000, 700], [800, 520]),
  ...more,
});
const search = (text) => async (page) => {
  await page.type('.permission-tools input[type=search]', text);
  await shown();
};
const permissionViews = [
  permissions('groups', ''),
  permissions('many-groups', 'tab=server-group&groupId=9', { query: 'groups=50' }),
  permissions('no-groups', '', { query: 'groups=0' }),
  permissions('search', '', { act: search('kanal ändern') }),
  permissions('only-set', 'groupId=7&tab=server-group', { act: click('.permission-tools .check') }),
  permissions('members', '', { act: click('.permission-head .kq-btn') }),
  permissions('channel', 'tab=channel&channelId=ch-4'),
  permissions('person', 'tab=client&clientId=2', { act: click('.permission-tools .check') }),
  permissions('alone', '', { query: 'alone' }),
  view(
    'permission-group-create',
    'permission-group-create?target=server&connectionId=c1',
    [420, 320],
    [360, 260],
  ),
  view(
    'permission-group-rename',
    'permission-group-rename?target=server&groupId=7&name=Gast&connectionId=c1',
    [400, 220],
    [340, 180],
  ),
  ...['2', '2,3,4'].map((clientId) => ({
    ...view(
      `server-group-assignment-${clientId.length}`,
      `server-group-assignment?clientId=${clientId}&connectionId=c1`,
      [420, 480],
      [360, 320],
    ),
    query: 'groups=30',
  })),
];

const channelFiles = (name, channel, act) => ({
  ...view(
    name,
    `channel-files?channelId=${channel}&channelName=Lobby&connectionId=c1`,
    [900, 620],
    [640, 420],
  ),
  act,
});

const botView = (name, more = {}) => ({
  ...view(name, 'dialog/bot-manage?connectionId=c1&botId=u-10', [860, 640], [620, 460]),
  ...more,
});
const bots = [
  main('bot', { act: click('#row-u-10') }),
  main('bot-empty', { act: click('#row-u-10'), query: 'empty' }),
  main('bot-menu-delete', { act: choose('u-10', 'bot.delete') }),
  botView('bot-settings'),
  botView('bot-permissions', { act: click('[role=tab]:nth-child(2)') }),
  botView('bot-playlists', { act: click('[role=tab]:nth-child(3)') }),
  botView('bot-no-playlists', { act: click('[role=tab]:nth-child(3)'), query: 'empty' }),
  view('bot-add-song', 'dialog/bot-add-song?connectionId=c1&botId=u-10', [540, 260], [420, 220]),
  view(
    'bot-add-file',
    'channel-files?channelId=ch-2&channelName=Lobby&connectionId=c1&pickAudioForBotId=u-10',
    [900, 620],
    [640, 420],
  ),
];

const updater = (name, act) => ({ ...view(name, 'updater', [540, 620], [460, 520]), act });
const install = async (page) => {
  await click('.kq-btn-primary')(page);
  const message =
    'https://updates.example.org/api.php?type=update-download&platform=linux&arch=x64&version=4.4.0';
  await emit('updater:on-log', { type: 'info', message })(page);
  for (const received of [10_000_000, 31_000_000, 58_000_000]) {
    const progress = { message: 'Download', progress: received / 130_000_000, received, total: 130_000_000 };
    await emit('updater:on-progress', progress)(page);
  }
  await new Promise((done) => setTimeout(done, 500));
  await emit('updater:on-progress', {
    message: 'Download',
    progress: 0.5,
    received: 65_000_000,
    total: 130_000_000,
  })(page);
};

export const views = [
  main(''),
  main('alone', { query: 'alone' }),
  main('first', { query: 'alone&first' }),
  main('mistyped', {
    query: 'alone&first',
    act: async (page) => {
      await page.type('[name=address]', 'wrong.example');
      await page.keyboard.press('Enter');
      await new Promise((done) => setTimeout(done, 1000));
    },
  }),
  main('crowded', { query: 'people=2000' }),
  main('right-to-left', { act: rightToLeft }),
  main('menu', { act: click('.menu-title') }),
  main('log', { act: click('.chat-tab button') }),
  main('private', { act: typing }),
  main('message', { act: pointAt('.message.follows') }),
  main('delete-message', {
    act: async (page) => {
      await page.hover('.message');
      await click('.message .delete-message')(page);
    },
  }),
  main('other-microphone', { act: voice({ micElsewhereActive: true }) }),
  main('visitors', { act: visitors }),
  main('jump', { act: type(['Control', 'k'], 'r') }),
  main('find', { act: type(['Control', 'f'], 'uhr') }),
  main('broken', {
    act: emit('connection:on-server-info-changed', { connectionId: 'c1', serverInfo: { name: {} } }),
  }),
  main('only-for-some', {
    act: voice({
      talking: true,
      microphoneConnectionId: 'c1',
      whisperLists: [{ connectionId: 'c1', clientIds: [2, 3], channelIds: [] }],
    }),
  }),
  main('whisper', {
    act: voice({ talking: true, whisperReaches: { clientIds: [2, 3], channelIds: [4] } }),
  }),
  main('whisper-to-nobody', {
    act: voice({ talking: true, whisperReaches: { clientIds: [], channelIds: [] } }),
  }),
  main('key-to-talk', {
    settings: { pushToTalkKey: 'mouse3', people: { 'uid/3=': { volume: 100, muted: true } } },
    act: voice({ pushToTalk: true }),
  }),
  main('no-sound', {
    act: voice({
      audioErrorKind: 'microphone',
      audioErrorWords: { key: 'failure.microphoneMissing', values: {} },
    }),
  }),
  main('failed', {
    act: emit('connection:on-state-changed', {
      connectionId: 'c1',
      state: 'error',
      words: { key: 'failure.connectTimeout', values: {} },
    }),
  }),
  main('lost', {
    act: emit('connection:on-disconnect-notice', {
      title: 'Vom Server geworfen',
      words: 'Du wurdest von Rasmus vom Server geworfen (Zu laut)',
      reconnecting: false,
      serverName: 'Harbour Lights',
      connectionId: 'c1',
    }),
  }),
  main('face', {
    act: async (page) => {
      await page.hover('#row-u-2');
      await page.waitForSelector('.tip img');
      await shown();
    },
  }),
  main('transfers', {
    act: async (page) => {
      await page.evaluate(() => {
        const file = { connectionId: 'c1', channelId: 'ch-2' };
        void window.kq.ipc('connection:download-channel-file', { ...file, name: 'Runde 3.ogg' });
        window.kq
          .ipc('connection:upload-channel-file', { ...file, sourcePath: '/x/kaputt.zip' })
          .catch(() => {});
      });
      await new Promise((done) => setTimeout(done, 1500));
      await click('.transfer-status')(page);
    },
  }),
  main('pictures', {
    act: async (page) => {
      await page.evaluate(async () => {
        const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 200 });
        const pen = canvas.getContext('2d');
        pen.fillStyle = '#2a7';
        pen.fillRect(0, 0, 320, 200);
        const blob = await new Promise((done) => canvas.toBlob(done));
        const clipboardData = new DataTransfer();
        clipboardData.items.add(new File([blob], 'a.png', { type: 'image/png' }));
        const field = document.querySelector('.chat-input-row textarea');
        const paste = () =>
          field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
        paste();
        await new Promise((done) => setTimeout(done, 200));
        document.querySelector('.chat-input-row > .icon-btn:last-child').click();
        await new Promise((done) => setTimeout(done, 500));
        paste();
      });
      await shown();
    },
  }),
  main('picture', {
    act: async (page) => {
      const mark = '[img]2/chat-images/img-1.png[/img]';
      await page.evaluate((text) => window.kq.ipc('chat:send-message', { channelId: 'ch-2', text }), mark);
      await shown();
      await click('.chat-picture')(page);
    },
  }),
  main('news', { act: click('.news-count') }),
  main('show', {
    async act(page) {
      await page.click('.share');
      await page.waitForSelector('.pick-source li button:enabled'); // enabled after a second
    },
  }),
  main('stage', {
    act: emit('media:on-broadcasts', {
      connectionId: 'c1',
      broadcasts: [
        { clientId: 2, broadcastId: 7, type: 1, nickname: 'Jonas Weidenfeller' },
        { clientId: 3, broadcastId: 8, type: 0, nickname: 'Ida' },
      ],
    }),
  }),
  main('person', { act: click('#row-u-2') }),
  main('person-asks', { act: click('#row-u-9') }),
  main('one-channel', { act: click('#row-ch-2') }),
  main('self', { act: click('#row-u-1') }),
  main('away', { act: choose('u-1', 'away.menu') }),
  main('led', { act: led }),
  main('is-away', {
    act: (page) => page.evaluate(() => window.kq.ipc('connection:set-away', { away: true })).then(shown),
  }),
  main('poke', { act: choose('u-2', 'context.poke') }),
  main('kick', { act: choose('u-2', 'context.kickChannel') }),
  main('move-to', { act: choose('u-2', 'context.moveTo') }),
  main('ban', { act: choose('u-2', 'ban.menu') }),
  main('notices', {
    act: emit('connection:on-privilege-key-requested', { connectionId: 'c1', serverName: 'Harbour Lights' }),
  }),
  main('delete-channel', { act: choose('ch-2', 'context.deleteChannel') }),
  main('channel-password', { act: choose('ch-6', 'context.join') }),
  main('nickname', { act: choose('u-1', 'context.changeNickname') }),
  main('quit', { act: emit('app:on-quit-confirm', { connected: true, unsaved: ['New identity'] }) }),
  main('link', {
    act: async (page) => {
      await page.evaluate(() => {
        window.played.answers['app:get-pending-connect-url'] = () => ({
          address: 'voice.example.org:9987',
          nickname: 'Mira',
          defaultChannel: 'Spiele/Schach',
          privilegeKey: 'abc',
          password: null,
          channelPassword: null,
          raw: '',
        });
      });
      await emit('app:on-connect-url', null)(page);
    },
  }),
  settings('hotkeys', {
    name: 'settings-background-keys',
    settings: { hotkeys: [{ action: 'next-server', binding: 'f8' }], desktopShortcuts: true },
    act: voice({ keysEverywhere: false, desktopShortcuts: { 'next-server': 'F8' } }),
  }),
  ...['general', 'microphone', 'playback', 'hotkeys', 'whisper'].map((page) => settings(page)),
  settings('extensions'),
  settings('extensions', {
    name: 'settings-theme-new',
    act: click('.settings-page .button-row > :nth-child(2)'),
  }),
  settings('plugins'),
  settings('plugins', { name: 'settings-plugins-none', query: 'empty' }),
  settings('plugins', { name: 'settings-plugins-ask', act: click('.plugin:nth-child(2) .switch') }),
  settings('plugins', { name: 'settings-plugins-more', act: click('.plugin .link-btn') }),
  settings('nicknames'),
  settings('sounds'),
  settings('activity'),
  settings('account'),
  settings('account', { name: 'settings-account-login', act: emit('forum:on-identity-changed', null) }),
  settings('nicknames', { name: 'settings-nicknames-none', query: 'empty' }),
  settings('nicknames', {
    name: 'settings-nicknames-login',
    act: emit('forum:on-identity-changed', null),
  }),
  settings('whisper', {
    name: 'settings-whisper-edit',
    settings: {
      whisperHolds: [
        {
          id: 'crew',
          binding: 'f9',
          label: 'Crew',
          targetCount: 2,
          targetUids: ['uid/2=', 'uid/gone='],
          names: { 'uid/gone=': 'Zora' },
          targetChannelIds: [],
        },
      ],
    },
    act: click('.settings-page .button-row .kq-btn'),
  }),
  settings('general', { name: 'settings-choice', act: click('.select button') }),
  settings('microphone', { name: 'settings-right-to-left', act: rightToLeft }),
  view('connect', 'connect', [660, 150], [560, 140]),
  view('profiles', 'profiles', [960, 640], [780, 520]),
  view('profile-create', 'profile-create', [480, 280], [420, 240]),
  view(
    'channel-edit',
    'channel-edit?mode=create&parentChannelId=ch-4&connectionId=c1',
    [680, 460],
    [560, 340],
  ),
  ...[1, 2, 3, 4].map((group) => channelEdit(`ch-6`, group)),
  channelEdit('ch-7', 4, 'unread'),
  ...[1, 2, 3, 4, 5, 6].map((group) => ({
    ...view(`server-edit-${group}`, 'server-edit?connectionId=c1', [680, 460], [560, 340]),
    act: click(`[role=tab]:nth-child(${group})`),
  })),
  view('channel-description-unread', 'channel-description?channelId=ch-7', [560, 520], [420, 360]),
  view('channel-description', 'channel-description?mode=server&channelId=ch-6', [560, 520], [420, 360]),
  view('channel-tree', 'channel-tree', [340, 620], [260, 360]),
  view('icons', 'icon-viewer', [720, 480], [560, 360]),
  view('icons-choice', 'icon-viewer?select=1&iconId=4000007&source=x', [720, 480], [560, 360]),
  channelFiles('files-empty', 'ch-8'),
  channelFiles('files', 'ch-2', async (page) => {
    await click('.file-browser-tools .kq-btn')(page);
    await new Promise((done) => setTimeout(done, 1500));
  }),
  view('poke', 'poke-received', [420, 148], [320, 120]),
  view('favorites', 'dialog/favorites', [860, 620], [680, 460]),
  view('spatial', 'dialog/spatial-3d', [760, 600], [600, 460]),
  {
    ...view('spatial-led', 'dialog/spatial-3d', [760, 600], [600, 460]),
    act: led,
  },
  view('server-connection', 'dialog/server-connection-info', [560, 600], [460, 360]),
  view('client-connection', 'dialog/client-connection-info?clientId=2', [560, 620], [460, 360]),
  ...bots,
  ...administration,
  ...permissionViews,
  view('server-list', 'server-list', [980, 620], [720, 420]),
  { ...view('server-list-none', 'server-list', [980, 620], [720, 420]), query: 'empty' },
  view('client-log', 'dialog/client-log', [980, 660], [640, 420]),
  view('problem-report', 'dialog/problem-report', [700, 680], [560, 480]),
  view('feature-request', 'dialog/feature-request', [660, 600], [540, 440]),
  view('invite-friend', 'dialog/invite-friend?link=tkqserver://harbour.example', [520, 220], [420, 200]),
  updater('updater'),
  updater('updater-installing', install),
  updater(
    'updater-missing',
    emit('updater:on-status', {
      phase: 'unavailable',
      currentVersion: '4.3.4',
      currentTimestamp: 1_766_000_000_000,
      channel: 'stable',
      words: { key: 'failure.updateService', values: {} },
      canUpdate: true,
    }),
  ),
  view('about', 'dialog/about', [680, 640], [560, 480]),
  view('changelog', 'dialog/changelog', [780, 680], [560, 420]),
];
