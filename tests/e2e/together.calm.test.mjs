// Two people meet, talk and leave, each at a computer of their own.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { say, startPerson } from './people.mjs';
import { until } from './program.mjs';
import { startServer } from './server.mjs';

async function hear(speaker, listener) {
  const words = ['hello', 'garden', 'tomorrow', 'yes'];
  const heard = await say(speaker, listener, words);
  assert.equal(heard.length, words.length);
  // Usually above 0.9. If half of each word is missing, some have less than 0.65.
  for (const { likeness } of heard) assert.ok(likeness > 0.7, `${speaker.name} to ${listener.name}: ${likeness}`);
}

test('two people talk', async (t) => {
  const server = await startServer(t);
  const mira = await startPerson(t, 'Mira');
  const ana = await startPerson(t, 'Ana');
  const both = [mira, ana];

  await t.test('they meet in a channel and hear each other', async () => {
    for (const { connect } of both)
      assert.equal(await connect(server.address, { defaultChannel: 'Games/Chess' }), 'connected');
    await Promise.all([mira.sees('Ana'), ana.sees('Mira')]);
    await Promise.all([hear(mira, ana), hear(ana, mira)]);
  });

  await t.test('they write to each other, alone', async () => {
    const { uniqueId } = await ana.ask('identity:get-active');
    await mira.ask('chat:send-message', { channelId: `pm-uid-${encodeURIComponent(uniqueId)}`, text: 'Psst' });
    await ana.reads('Mira: Psst');
    await ana.ask('chat:send-message', { channelId: `pm-${(await ana.sees('Mira')).meta.clid}`, text: 'Yes?' });
    await mira.reads('Ana: Yes?');
  });

  await t.test('a whisper crosses channels, talk does not', async () => {
    await ana.ask('connection:join-channel', { channelId: 'ch-1' });
    const { clid } = (await mira.sees('Ana')).meta;
    assert.ok((await say(mira, ana, ['nobody'])).every(({ likeness }) => likeness < 0.5));
    await mira.ask('voice:start-whisper', { clientIds: [clid] });
    await mira.ask('voice:set-whisper-held', true);
    await hear(mira, ana);
    await mira.ask('voice:stop-whisper');
    await ana.ask('connection:join-channel', { channelId: (await mira.sees('Mira')).parentId });
  });

  await t.test('after the server was away they are together again', async () => {
    await server.stop();
    await until('the loss', async () => !(await mira.isConnected()) && !(await ana.isConnected()));
    await server.startAgain();
    await until('both', async () => (await mira.isConnected()) && (await ana.isConnected()));
    await Promise.all([mira.sees('Ana'), ana.sees('Mira')]);
    await Promise.all([hear(mira, ana), hear(ana, mira)]);
  });

  await t.test('one person leaves, and the other sees it', async () => {
    mira.program.child.kill();
    assert.equal(await mira.program.exit, 0);
    await ana.misses('Mira');
  });
});
