import { message, playBackend } from './playedBackend';
import { bigServer } from './world';

// The mock backend of the dev server. The page's address selects what it shows:
// ?people=2000, ?groups=50, ?alone (no connection), ?empty (nothing to administrate), ?label=settings
// (another window), ?language=en
const wishes = new URLSearchParams(location.search);
const people = Number(wishes.get('people'));
const backend = playBackend({
  label: wishes.get('label') ?? 'main',
  language: wishes.get('language') ?? 'de',
  connected: !wishes.has('alone'),
  isEmpty: wishes.has('empty'),
  groups: Number(wishes.get('groups') ?? 5),
  ...(people ? { tree: bigServer(people, 500) } : {}),
});
window.kq = backend.door;
Object.assign(window, { played: backend });

// Simulates some activity on the server as soon as the page has subscribed to it.
const waiting = setInterval(() => {
  if (!backend.calls.some(({ channel }) => channel === 'chat:get-messages')) return;
  clearInterval(waiting);
  setTimeout(() => {
    const log = (text: string, level: 'info' | 'warn' | 'error' = 'info') =>
      backend.emit('connection:on-event-log', {
        id: 'log-1',
        timestamp: Date.now(),
        text,
        level,
        connectionId: 'c1',
      });
    log('Verbunden mit Harbour Lights');
    log('[URL=client://2/uid/2=~Jonas%20Weidenfeller]Jonas Weidenfeller[/URL] ist in den Kanal gekommen');
    log('Keine Berechtigung: b_client_kick', 'warn');
    const chat = (text: string, author: string, own = false, where = 'ch-2', minutes = 0) =>
      backend.emit('chat:on-message', message(text, where, author, own, Date.now() - minutes * 60_000));
    chat('Moin zusammen 👋', 'Jonas Weidenfeller', false, 'ch-2', 12);
    chat(
      'Heute Abend [b]20 Uhr[/b]? Der Plan steht hier: https://example.org/plan/2026?runde=3',
      'Jonas Weidenfeller',
      false,
      'ch-2',
      12,
    );
    chat('Bin dabei. [url=https://example.org]Karte[/url] habe ich auch schon.', 'Mira', true, 'ch-2', 10);
    chat(
      '[quote]20 Uhr?[/quote]Könnte bei mir zehn Minuten später werden, ich muss vorher noch einkaufen und dann quer durch die Stadt zurück.',
      'Aylin',
      false,
      'ch-2',
      3,
    );
    chat('[code]connect harbour.example --quiet[/code]', 'Aylin', false, 'ch-2', 3);
    chat('Hast du kurz Zeit?', 'Jonas Weidenfeller', false, 'pm-uid-uid%2F2%3D', 1);
  });
}, 20);
