// A small web server with news for `./run demo`. It prints its address.
import { startServices } from '../tests/e2e/services.mjs';

const german = [
  'Das ist die Probe: „Echo“ wiederholt in der Lobby, was du sagst.',
  'Im Kanal „Music“ spielt ein Musikbot.',
];
const english = ['This is the demo: in the Lobby, “Echo” repeats what you say.', 'A bot plays in the channel “Music”.'];

const { address } = await startServices(
  { after() {} },
  {
    '/api/news-ticker'({ url }, answer) {
      const texts = url.endsWith('=en') ? english : german;
      answer.end(JSON.stringify({ ok: true, items: texts.map((text, id) => ({ id, text, sort_order: id })) }));
    },
  },
);
console.log(address);
