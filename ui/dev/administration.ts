import type { Answers } from './played';
import type { Ban, Complaint, KnownClient, OfflineMessage } from '../src/features/admin/channels';

// Mock data for the administration windows, such as bans and logs. The lists are either long or empty.

const now = 1_766_800_000;
const day = 86_400;
const uid = (i: number) => `${btoa(`identity ${i} of somebody`).slice(0, 27)}=`;
const nicknames = ['Jonas Weidenfeller', 'Aylin', 'Knight to e5', 'Noor', 'Tom_from_accounting', 'Élodie'];

function bans(): Ban[] {
  const by = { invokerName: 'Mira', invokerUid: 'uid/1=' };
  const banning = (first: number, age: number, reason: string, durationSeconds: number): Ban[] => [
    { banId: first, ip: `198.51.100.${first}`, reason, durationSeconds, created: now - age, ...by },
    {
      banId: first + 1,
      hwid: `87056c6e1268aaf5055abf8256415e0${first}`,
      reason,
      durationSeconds,
      created: now - age,
      ...by,
    },
    { banId: first + 2, uid: uid(first), reason, durationSeconds, created: now - age, ...by },
  ];
  return [
    ...banning(1, 40 * day, 'Werbung in jedem Kanal, trotz dreier Bitten, es zu lassen', 0),
    ...banning(4, 3 * day, 'Zu laut', 7 * day),
    ...banning(7, 3600, '', 2 * 3600),
    {
      banId: 12,
      name: '^gast\\.7$',
      reason: 'Name',
      durationSeconds: 0,
      created: now - 90 * day,
      invokerName: 'Rasmus',
    },
    {
      banId: 13,
      name: 'free.*(coins|gems)',
      reason: 'Spam',
      durationSeconds: 0,
      created: now - 200 * day,
      invokerName: 'Rasmus',
    },
  ];
}

const clients = (count: number): KnownClient[] =>
  Array.from({ length: count }, (_, i) => ({
    clientDatabaseId: i + 2,
    nickname: i < nicknames.length ? nicknames[i]! : `Guest ${i + 1}`,
    uniqueId: uid(i),
    created: now - (count - i) * 40_000,
    lastConnected: now - ((i * 7919) % count) * 30_000,
    totalConnections: ((i * 31) % 400) + 1,
    lastIp: `203.0.113.${i % 250}`,
    ...(i % 9 === 0 && { description: 'Kommt über den Schachverein' }),
  }));

const complaints = (): Complaint[] =>
  ['Schreit', 'Hat mich aus dem Kanal geworfen, obwohl ich nur eine Frage zum Turnier hatte', 'Werbung'].map(
    (message, i) => ({
      targetDatabaseId: 4,
      targetName: nicknames[i]!,
      fromDatabaseId: 10 + i,
      fromName: nicknames[5 - i]!,
      message,
      timestamp: now - i * day,
    }),
  );

function messages(): OfflineMessage[] {
  const subjects = ['Donnerstag', 'Turnierplan für die dritte Runde – bitte bis Freitag lesen', 'Danke!'];
  return subjects.map((subject, i) => ({
    id: String(i + 1),
    senderUid: uid(i),
    senderName: nicknames[i]!,
    subject,
    timestamp: now - i * 2 * day,
    read: i > 1,
  }));
}

export function playAdministration(isEmpty: boolean): Answers {
  const list =
    <T>(make: () => T[]) =>
    () =>
      isEmpty ? [] : make();
  let inbox = isEmpty ? [] : messages();
  let banned = isEmpty ? [] : bans();
  const everybody = isEmpty ? [] : clients(2400);
  return {
    'connection:list-bans': () => banned,
    'connection:add-ban': ({ connectionId: _, durationSeconds = 0, reason = '', ...by }) => {
      banned = [
        ...banned,
        {
          ...by,
          durationSeconds,
          reason,
          created: now,
          banId: 1 + Math.max(0, ...banned.map((b) => b.banId)),
        },
      ];
      return null;
    },
    'connection:test-ban-pattern': () => ({ verdict: 'usable', clientIds: [2] }),
    'connection:delete-ban': ({ banId }) => ((banned = banned.filter((ban) => ban.banId !== banId)), null),
    'connection:list-ban-triggers': list(() =>
      [0, 1, 2].map((i) => ({
        nickname: 'Jonas W.',
        uniqueId: uid(1),
        hardwareId: '87056c6e1268aaf5055abf8256415e01',
        ip: '198.51.100.1',
        timestamp: now - i * 5000,
      })),
    ),
    'connection:ban-client': () => ({ banned: ['uid', 'ip'], missing: ['hwid'] }),
    'connection:list-privilege-keys': list(() => [
      {
        token: 'zvCYf3oGdsVEIKaT2dGUTjXArhZ6vN4rIDGoYDbc',
        type: 0,
        groupId: 6,
        channelId: 0,
        created: now - day,
        description: 'Für Rasmus',
      },
      {
        token: 'A4mWxK0Pq7Lh2RzTn8VbYc5JdGfSeUoI1X9kMtHp',
        type: 1,
        groupId: 5,
        channelId: 7,
        created: now - 9 * day,
        description: 'Wer den Vortrag am Dienstag hält',
      },
    ]),
    'connection:get-privilege-key-actions': () => [
      { actionId: 1, type: 1, id1: 6, id2: 0, text: '' },
      { actionId: 2, type: 3, id1: 5, id2: 7, text: '' },
    ],
    'connection:create-privilege-key': () => ({ token: 'Qx7LmV2cRb9TzKp4WnYh6JdGfSeUoIaA1X0kMtHp' }),
    'connection:list-complaints': list(complaints),
    'connection:list-offline-messages': ({ onlyNew }) => inbox.filter(({ read }) => !onlyNew || !read),
    'connection:get-offline-message': ({ id }) => {
      inbox = inbox.map((each) => (each.id === id ? { ...each, read: true } : each));
      const text =
        'Moin!\n\nAm Donnerstag fangen wir eine halbe Stunde später an. Der Plan: https://example.org/plan\n\nBis dann';
      return { ...inbox.find((each) => each.id === id)!, message: text };
    },
    'connection:delete-offline-message': ({ id }) => ((inbox = inbox.filter((each) => each.id !== id)), null),
    'connection:list-queries': list(() => [
      { username: 'statistik', uniqueId: uid(0), boundedServer: 1 },
      { username: 'backup', uniqueId: uid(1) },
    ]),
    'connection:create-query': ({ username }) => ({ username, password: 'kR8sW2pX' }),
    'connection:list-client-db': ({ start = 0 }) => everybody.slice(start, start + 2000),
    'connection:find-client-db': ({ pattern, byUniqueId }) =>
      everybody
        .filter(({ nickname, uniqueId }) =>
          byUniqueId
            ? uniqueId === pattern
            : nickname.toLowerCase().includes(pattern.replaceAll('%', '').toLowerCase()),
        )
        .slice(0, 50),
    'connection:get-client-db-info': ({ clientDatabaseId }) =>
      everybody.find((each) => each.clientDatabaseId === clientDatabaseId) ?? null,
    'connection:list-temporary-server-passwords': list(() => [
      {
        password: 'kaffee-am-hafen',
        description: 'Gäste des Turniers',
        creatorUid: 'uid/1=',
        creatorName: 'Mira',
        start: now - day,
        end: now + 2 * day,
        channelId: 4,
      },
      {
        password: 'fk7wnx3pbt',
        description: '',
        creatorUid: uid(3),
        creatorName: 'Rasmus',
        start: now,
        end: now + 3600,
        channelId: 0,
      },
    ]),
    'connection:view-server-log': ({ beginPosition }) => ({
      lines: isEmpty
        ? []
        : Array.from(
            { length: beginPosition ? 40 : 500 },
            (_, i) =>
              `[2026-03-14 ${String(15 - Math.floor(i / 60)).padStart(2, '0')}:${String(i % 60).padStart(2, '0')}:26.535][${i % 9 === 3 ? 'ERROR' : 'INFO'}] ${
                i % 9 === 3
                  ? 'client kicked — Mira clid=7 reasonmsg=Zu laut'
                  : `client connected client_nickname=${nicknames[i % nicknames.length]} client_database_id=${i} connection_client_ip=203.0.113.${i % 250}`
              }`,
          ),
      lastPosition: isEmpty || beginPosition ? 0 : 1_773_000_000_000,
      fileSize: 0,
    }),
    'server-nicknames:list': () => ({
      items: [
        {
          id: 1,
          nickname: 'harbour',
          host: 'voice.example.org',
          port: 9987,
          targetType: 'domain',
          expiresAt: '2026-04-12 10:00:00',
        },
      ],
      max: 5,
      expiry_days: 30,
    }),
  };
}
