// One user sends a video and another one watches it. The test uses two real programs and the test server with its
// media forwarding.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hear, ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

// Opens the page's WebRTC connection to the server: the page makes the offer, the server answers.
const openSession = (page) =>
  page.evaluate(() => {
    const { ipc, on } = window.kq;
    const session = new RTCPeerConnection();
    window.session = session;
    session.onicecandidate = ({ candidate }) =>
      void ipc('media:rtc-ice-candidate', {
        candidate: candidate?.candidate ?? '',
        mediaLine: candidate?.sdpMLineIndex ?? 0,
      });
    on(({ channel, args: [news] }) => {
      if (channel === 'media:on-rtc-description') void session.setRemoteDescription({ type: news.mode, sdp: news.sdp });
      if (channel === 'media:on-rtc-ice-candidate')
        void session.addIceCandidate({ candidate: news.candidate, sdpMLineIndex: Number(news.media_line) });
    });
    window.offer = async () => {
      await session.setLocalDescription(await session.createOffer());
      await ipc('media:rtc-description', { mode: 'offer', sdp: session.localDescription.sdp });
    };
  });

test('a screen that one user shows is seen by another', async (t) => {
  const server = await startServer(t, '--video');
  const [ann, bob] = await Promise.all(
    ['Ann', 'Bob'].map(async (nickname) => {
      const program = await startProgram(t);
      const page = await program.page('main');
      await ipc(page, 'connection:connect', { address: server.address, nickname });
      await openSession(page);
      return page;
    }),
  );
  const seen = await hear(bob, 'media:on-broadcasts');

  const ssrc = await ann.evaluate(async () => {
    const canvas = document.createElement('canvas');
    const pen = canvas.getContext('2d');
    setInterval(() => {
      pen.fillStyle = `hsl(${Date.now() % 360} 100% 50%)`;
      pen.fillRect(0, 0, canvas.width, canvas.height);
    }, 40);
    window.session.addTransceiver(canvas.captureStream(25).getVideoTracks()[0], { direction: 'sendonly' });
    await window.offer();
    return Number(/^a=ssrc:(\d+)/m.exec(window.session.localDescription.sdp)[1]);
  });
  assert.equal((await ipc(ann, 'media:start-screen-share', { ssrc })).ok, true);

  const broadcast = await until('the broadcast', async () => (await seen()).at(-1)?.broadcasts[0]);
  assert.equal(broadcast.nickname, 'Ann');
  assert.equal(await ipc(bob, 'media:join-broadcast', broadcast), null);
  await bob.evaluate(() => {
    window.session.addTransceiver('video', { direction: 'recvonly' });
    return window.offer();
  });
  await until('moving pictures', () =>
    bob.evaluate(async () => {
      const numbers = [...(await window.session.getStats()).values()];
      return numbers.some(({ type, framesDecoded }) => type === 'inbound-rtp' && framesDecoded > 20);
    }),
  );

  const viewers = await hear(ann, 'connection:on-own-stream-viewers-changed');
  await ipc(bob, 'media:leave-broadcast', broadcast);
  assert.deepEqual((await until('the viewers', async () => (await viewers()).at(-1))).viewers, []);
  await ipc(ann, 'media:stop-stream');
  await until('the end', async () => (await seen()).at(-1).broadcasts.length === 0);
});
