// Two people talk. Each chooses whom they hear, how loud and from which direction, and who may hear them.
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { converse, twoPeople } from './conversation.mjs';
import { hum, humLoudness } from './hum.mjs';
import { ipc, until } from './program.mjs';
import { startServer } from './server.mjs';
import { listen, sayings, speech } from './sound.mjs';

async function findPerson(page, clid) {
  const walk = (node) => [node, ...(node.children ?? []).flatMap(walk)];
  const [server] = await ipc(page, 'connection:get-tree');
  return walk(server).find(({ id }) => id === `u-${clid}`)?.meta;
}

test('users hear what is meant for them, as loud and from where they want', async (t) => {
  const { speaker, listener } = await twoPeople(t);
  const [server] = await ipc(listener, 'connection:get-tree');
  const people = Object.fromEntries(
    server.children.flatMap(({ children }) => children ?? []).map(({ name, id }) => [name, Number(id.slice(2))]),
  );

  await t.test('a microphone that opens for what is loud, for every voice, or for loud voices', async () => {
    const loud = speech(['Good morning']);
    const quiet = Buffer.from(new Int16Array(new Uint8Array(loud).buffer).map((sample) => sample / 6).buffer);
    for (const [mode, ...wanted] of [
      ['automatic', true, true],
      ['hybrid', true, false],
      ['volume-gate', true, false],
    ]) {
      await ipc(speaker, 'voice:set-voice-activation-mode', { mode });
      const [said, heard] = await converse(Buffer.concat([loud, quiet]));
      const shift = Math.round(said.start - heard.start) + 160;
      const isHeard = ([first, last]) => heard.levels.subarray(first + shift, last + shift).some((level) => level > 0.005);
      assert.deepEqual(sayings(said).map(isHeard), wanted, mode);
    }
  });

  hum(t, 90);

  // Waits a moment and then measures the loudness at one ear. Ignores silence, because each recording begins with
  // some.
  const loudness = async (ear) => {
    await sleep(700);
    const stop = await listen('elsewhere', ear);
    await sleep(300);
    const heard = (await stop()).levels.filter((level) => level > 0);
    return heard.reduce((sum, level) => sum + level, 0) / (heard.length || 1);
  };
  const near = (level, wanted, what) => assert.ok(Math.abs(level - wanted) < 0.1 * wanted + 0.001, `${what}: ${level}`);
  const full = await loudness();
  assert.ok(full > 0.05, `heard at all: ${full}`);

  await t.test('volume and silence for one person', async () => {
    const adjust = (change) => ipc(listener, 'voice:set-client-local-audio', { clientId: people.Ada, ...change });
    await adjust({ volume: 50 });
    near(await loudness(), full / 2, 'half');
    await adjust({ volume: 100, muted: true });
    near(await loudness(), 0, 'muted');
    await adjust({ muted: false });
  });

  await t.test('a person on the right', async () => {
    const place = (request) => ipc(listener, 'voice:set-spatial-state', request);
    await place({ enabled: true, clients: [{ clientId: people.Ada, nickname: 'Ada', uiX: 5, uiZ: 0 }] });
    const [left, right] = [await loudness('front-left'), await loudness('front-right')];
    assert.ok(right > 2 * left, `left ${left}, right ${right}`);
    await place({ enabled: false });
  });

  await t.test('whispers', async () => {
    for (const [target, wanted] of [
      [{ clientIds: [people.Bob] }, full],
      [{ clientIds: [people.Ada] }, 0],
      [{ channelIds: [1] }, full],
      [{ channelIds: [2] }, 0],
    ]) {
      await ipc(speaker, 'voice:start-whisper', { listId: 'some', ...target });
      await ipc(speaker, 'voice:set-whisper-held', true);
      near(await loudness(), wanted, JSON.stringify(target));
      await ipc(speaker, 'voice:stop-whisper');
    }
  });

  await t.test('a muted person stays silent when whispering from out of view', async () => {
    const silence = (muted) => ipc(listener, 'voice:set-client-local-audio', { clientId: people.Ada, muted });
    const see = (all) => ipc(listener, 'connection:subscribe-all-channels', { subscribe: all });
    const go = (channelId) => ipc(speaker, 'connection:join-channel', { channelId });
    const { uid } = await findPerson(listener, people.Ada);
    await silence(true);
    await see(false);
    await go('ch-2');
    await until('her out of view', async () => !(await findPerson(listener, people.Ada)));
    await ipc(speaker, 'voice:start-whisper', { clientIds: [people.Bob] });
    await ipc(speaker, 'voice:set-whisper-held', true);
    near(await loudness(), 0, 'silenced');
    await ipc(listener, 'voice:set-client-local-audio', { uniqueId: uid, muted: false });
    near(await loudness(), full, 'heard again');
    await ipc(speaker, 'voice:stop-whisper');
    await go('ch-1');
    await see(true);
  });

  await t.test('after muting, a whisper reaches nobody else', async () => {
    await ipc(speaker, 'voice:set-whisper-list', { clientIds: [people.Ada], channelIds: [] });
    for (const muted of [true, false]) await ipc(speaker, 'voice:set-muted', muted);
    near(await loudness(), 0, 'after unmuting');
    await ipc(speaker, 'voice:set-whisper-list', { clientIds: [], channelIds: [] });
    near(await loudness(), full, 'for all again');
  });

  await t.test('a whisper list also holds while and after the microphone is on another server', async () => {
    const other = await startServer(t, '--key', join(mkdtempSync(join(tmpdir(), 'kq-key-')), 'other.key'));
    const { activeConnectionId: here } = await ipc(speaker, 'connection:list');
    const onlyHimself = { connectionId: here, clientIds: [people.Ada], channelIds: [] };
    const serverOf = async (connectionId) => (await ipc(speaker, 'connection:get-server-info', { connectionId })).uniqueId;
    const servers = [[await serverOf(here), full]];
    await ipc(speaker, 'voice:set-whisper-list', onlyHimself);
    for (const isChosenThere of [false, true]) {
      if (isChosenThere) await ipc(speaker, 'voice:set-whisper-list', { ...onlyHimself, clientIds: [] });
      await ipc(speaker, 'connection:connect', { address: other.address, nickname: 'Ada', newTab: true });
      const { activeConnectionId: there } = await ipc(speaker, 'connection:list');
      await until('the microphone there', async () => (await ipc(speaker, 'voice:get-state')).microphoneConnectionId === there);
      if (isChosenThere) await ipc(speaker, 'voice:set-whisper-list', onlyHimself);
      else servers.push([await serverOf(there), 0]);
      await ipc(speaker, 'connection:disconnect', { connectionId: there });
      await until('the microphone here', async () => (await ipc(speaker, 'voice:get-state')).microphoneConnectionId === here);
      near(await loudness(), 0, isChosenThere ? 'chosen meanwhile' : 'chosen before');
    }
    await ipc(speaker, 'voice:set-whisper-list', { ...onlyHimself, clientIds: [] });
    near(await loudness(), full, 'for all again');

    // Both servers have a channel with the id 1. A whisper key for this channel must reach it only on the server for
    // which the user has chosen the key.
    for (const [server, wanted] of servers) {
      const key = { id: 'lobby', label: 'Lobby', binding: 'f9', server, targetUids: [], targetChannelIds: [1] };
      await ipc(speaker, 'voice:configure-whisper-holds', { holds: [key] });
      const hold = () => ipc(speaker, 'voice:set-held-keys', { held: [key.id] });
      await hold();
      // While the user holds a whisper key, a page repeats the request `voice:set-held-keys` again and again, and the
      // test does the same. Without the repetition, the program would think that the user has released the key.
      const holding = setInterval(hold, 500).unref();
      near(await loudness(), wanted, `a key for a channel of ${server}`);
      clearInterval(holding);
      await ipc(speaker, 'voice:set-held-keys', { held: [] });
    }
  });

  await t.test('a recording', async () => {
    await sleep(700); // after a whisper, the channel does not hear the microphone for a moment
    await ipc(listener, 'voice:start-recording');
    await sleep(2000);
    const [head, samples] = await listener.evaluate(async () => {
      const { data } = await window.kq.ipc('voice:stop-recording', {});
      return [String.fromCharCode(...data.subarray(0, 4)), [...new Int16Array(data.buffer, 44)]];
    });
    assert.equal(head, 'RIFF');
    assert.ok(Math.abs(samples.length / 48 - 2000) < 300, `${samples.length / 48} ms`);
    near(Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length) / 32768, humLoudness, 'recorded');
  });
});
