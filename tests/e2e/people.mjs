// A user with a program, a data folder, a microphone and a loudspeaker of their own.
import { ipc, startProgram, until } from './program.mjs';
import { findSaying, listen, play, plugInLoudspeaker, plugInMicrophone, sayings, speech } from './sound.mjs';

// Starts the program for a user with a microphone and a loudspeaker of their own. `home` is the home folder of an
// earlier program, to start with its data.
export async function startPerson(test, name, { home } = {}) {
  const [microphone, loudspeaker] = [`${name}-microphone`, `${name}-loudspeaker`];
  plugInMicrophone(test, microphone);
  plugInLoudspeaker(test, loudspeaker);
  const program = await startProgram(test, { home, env: { LANG: 'en_GB.UTF-8' } });
  const page = await program.page('main');
  const ask = (channel, payload) => ipc(page, channel, payload);
  await page.evaluate(() => {
    window.chat = [];
    window.kq.on(({ channel, args: [event] }) => {
      if (channel === 'chat:on-message') window.chat.push(`${event.author}: ${event.text}`);
    });
  });
  await until("the person's devices", async () => {
    const { inputs, outputs } = await ask('voice:get-devices');
    return inputs.some((each) => each.name === microphone) && outputs.some((each) => each.name === loudspeaker);
  });
  await ask('voice:set-input-device', `ma-${microphone}`);
  await ask('voice:set-output-device', `ma-${loudspeaker}`);

  const people = async () => {
    const walk = (node) => (node.children ?? []).flatMap((child) => [child, ...walk(child)]);
    return walk((await ask('connection:get-tree'))[0] ?? {}).filter((node) => node.id.startsWith('u-'));
  };
  return {
    name,
    program,
    page,
    ask,
    people,
    wire: `${microphone}-wire`,
    loudspeaker,
    connect: (address, more) => ask('connection:connect', { address, nickname: name, ...more }),
    isConnected: async () => (await ask('connection:get-state')) === 'connected',
    sees: (other) => until(`${name} sees ${other}`, async () => (await people()).find((each) => each.name === other)),
    misses: (other) =>
      until(`${name} misses ${other}`, async () => (await people()).every((each) => each.name !== other)),
    reads: (line) =>
      until(`${name} reads "${line}"`, () => page.evaluate((wanted) => window.chat.includes(wanted), line)),
  };
}

// Makes `speaker` say the words. Returns for each word how many ms later the listener heard it, and how similar it
// was to the original.
export async function say(speaker, listener, words) {
  const ends = await Promise.all([listen(speaker.wire), listen(listener.loudspeaker)]);
  await play(speaker.wire, speech(words));
  await until('silence', async () => (await listener.sees(speaker.name)).flags.every((flag) => flag !== 'talking'));
  const [said, heard] = await Promise.all(ends.map((end) => end()));
  return sayings(said).map((saying) => findSaying(said, heard, saying));
}
