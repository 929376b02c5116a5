// The selective forwarding unit (SFU) of the test server: sends the pictures and the sound of each
// stream on to its viewers. It is a child process of the server.
// The two exchange lines of JSON. The server sends orders about a client and its streams:
//   {client, offer}                 its session description; the answer goes back as {client, answer}
//   {client, candidate, line}       an ICE candidate for a media line; ours go back in the same form
//   {client, reset: true}           the client has disconnected, or starts a new session
//   {client, begin: stream, type, ssrc, sound}   the packets that it sends with this SSRC belong to this stream now
//   {client, end: stream}
//   {client, watch: stream}         send this stream to the client on the next free lines that it offers
//   {client, leave: stream}
//   {loss}                          for tests: drop this percentage of the packets to viewers
import { createRequire } from 'node:module';
import { createInterface } from 'node:readline';

const require = createRequire(new URL('../../ui/package.json', import.meta.url));
const { PeerConnection, Video, Audio } = require('node-datachannel');

const mostKept = 2000; // packets that are stored for each source, to send them again if they get lost
// In bit/s. The server tells senders that they have this bandwidth. Otherwise they would reduce the quality of their
// picture.
const bitrate = 8_000_000;
const askAgainEvery = 200; // ms before we request lost packets again
const mostTimesAsked = 10;
const mostAskedAtOnce = 200;
const codecs = { video: ['H264', 'VP8'], audio: ['opus'] }; // the codecs that we can forward
const ticks = { video: 90, audio: 48 }; // how far an RTP timestamp advances in a millisecond

const say = (message) => process.stdout.write(`${JSON.stringify(message)}\n`);
const clients = new Map(); // client number -> Client
const streams = new Map(); // stream id -> {id, client, video, audio}; `video` and `audio` are Sources
let loss = 0;

// ---- RTP and RTCP packets

const isControl = (packet) => packet[1] >= 192 && packet[1] <= 223;

function* partsOf(control) {
  for (let at = 0; at + 8 <= control.length;) {
    const size = 4 * (control.readUInt16BE(at + 2) + 1);
    yield control.subarray(at, at + size);
    at += size;
  }
}

function controlPacket(type, form, ...words) {
  const packet = Buffer.alloc(4 + 4 * words.length);
  packet[0] = 0x80 | form;
  packet[1] = type;
  packet.writeUInt16BE(words.length, 2);
  words.forEach((word, i) => packet.writeUInt32BE(word >>> 0, 4 + 4 * i));
  return packet;
}
const wholePicture = (ssrc) => controlPacket(206, 1, 1, ssrc);
const missingPackets = (ssrc, numbers) =>
  controlPacket(205, 1, 1, ssrc, ...numbers.map((number) => number << 16));
// A receiver report for a stream. `lost` is the share of packets that were lost since the last report.
function lineReport(ssrc, lost, newest) {
  const exponent = 8;
  return Buffer.concat([
    controlPacket(201, 1, 1, ssrc, Math.floor(lost * 255) << 24, newest, 0, 0, 0),
    controlPacket(206, 15, 1, 0, 0x52454d42, (1 << 24) | (exponent << 18) | (bitrate >> exponent), ssrc),
  ]);
}

// All packets that a client sends with one SSRC.
class Source {
  constructor(ssrc) {
    this.ssrc = ssrc;
    this.kept = new Map(); // stored packets by sequence number, oldest first
    this.watchers = new Set(); // the media lines that send these packets to viewers
    this.line = null; // the media line that receives these packets
    this.newest = null;
    this.expected = this.arrived = 0; // packets since the last report
    this.missing = new Map(); // lost packets: sequence number -> number of requests for it
  }

  take(line, packet) {
    this.line = line;
    const number = packet.readUInt16BE(2);
    if (this.newest !== null) {
      const ahead = (number - this.newest) & 0xffff;
      const missing = [];
      for (let i = 1; i < ahead && ahead < mostAskedAtOnce; i++) missing.push((this.newest + i) & 0xffff);
      if (missing.length > 0) line.send(missingPackets(this.ssrc, missing));
      for (const each of missing) this.missing.set(each, 1);
      this.missing.delete(number);
      if (ahead < 0x8000) {
        this.expected += ahead;
        this.arrived++;
        this.newest = number;
      }
    } else this.newest = number;
    this.kept.set(number, packet);
    if (this.kept.size > mostKept) this.kept.delete(this.kept.keys().next().value);
    for (const watcher of this.watchers) watcher.pass(packet);
  }

  // Requests lost packets again, since the first request or its answer may have been lost, too.
  askAgain() {
    const numbers = [...this.missing.keys()].slice(-mostAskedAtOnce);
    if (numbers.length > 0) this.line.send(missingPackets(this.ssrc, numbers));
    for (const [number, times] of this.missing)
      if (times === mostTimesAsked) this.missing.delete(number);
      else this.missing.set(number, times + 1);
  }

  ask(packet) {
    this.line?.send(packet);
  }

  report() {
    const lost = this.expected > 0 ? 1 - this.arrived / this.expected : 0;
    this.ask(lineReport(this.ssrc, lost, this.newest ?? 0));
    this.expected = this.arrived = 0;
  }
}

// A media line ("m=") of a client's session description, which transports pictures or sound in one direction. A line
// that receives media uses the first codec that the sender offers. A line that sends media to a viewer offers all
// codecs, since it can forward another stream later.
class Line {
  constructor(client, { kind, mid, direction, offered }) {
    const sends = direction === 'sendonly' || direction === 'sendrecv';
    Object.assign(this, { client, kind, sends, codecs: sends ? offered.slice(0, 1) : offered });
    this.ssrc = 1000 * client.number + client.lines.size + 1;
    const media = new (kind === 'video' ? Video : Audio)(mid, this.sends ? 'RecvOnly' : 'SendOnly');
    for (const { name, payload, profile } of this.codecs)
      if (kind === 'audio') media.addOpusCodec(payload);
      else media.addVideoCodec(payload, name, ...profile);
    if (!this.sends) media.addSSRC(this.ssrc, `client-${client.number}`, '{stream}', `${kind}-${mid}`);
    this.track = client.connection.addTrack(media);
    this.track.onMessage((packet) => (this.sends ? this.takeSent(packet) : this.takeReport(packet)));
    this.stream = null;
    this.source = null;
    // The last RTP packet that this media line has sent to the viewer: its sequence number, its RTP timestamp and the
    // time of sending.
    this.last = { number: 0, time: 0, at: 0 };
    // A media line can forward one stream after another, but the viewer expects a single stream without jumps. So the
    // line adds `shift` to the sequence number and the time of each packet. null = the next packet sets `shift`.
    this.shift = null;
  }

  send(packet) {
    if (this.track.isOpen()) this.track.sendMessageBinary(packet);
  }

  takeSent(packet) {
    if (!isControl(packet)) return this.client.sourceOf(packet.readUInt32BE(8))?.take(this, packet);
    // Forwards RTCP sender reports to the viewers. The times in these reports keep sound and picture in sync.
    for (const part of partsOf(packet)) {
      if (part[1] !== 200) continue;
      for (const watcher of this.client.sourceOf(part.readUInt32BE(4))?.watchers ?? [])
        watcher.passClock(part);
    }
  }

  takeReport(packet) {
    if (!this.source || !isControl(packet)) return;
    for (const part of partsOf(packet)) {
      const form = part[0] & 31;
      if (part[1] === 206 && (form === 1 || form === 4)) this.source.ask(wholePicture(this.source.ssrc));
      if (part[1] !== 205 || form !== 1 || !this.shift) continue;
      for (let at = 12; at + 4 <= part.length; at += 4) {
        const first = part.readUInt16BE(at);
        const following = part.readUInt16BE(at + 2);
        for (let i = 0; i <= 16; i++) {
          if (i > 0 && !(following & (1 << (i - 1)))) continue;
          const kept = this.source.kept.get((first + i - this.shift.number) & 0xffff);
          if (kept) this.pass(kept);
        }
      }
    }
  }

  pass(packet) {
    const codec = this.codecs.find(({ name }) => name === this.source.line.codecs[0].name);
    if (!codec) return;
    const number = packet.readUInt16BE(2);
    const time = packet.readUInt32BE(4);
    if (!this.shift) {
      // After a pause, the RTP time must have moved on by the pause's length. Otherwise the viewer's browser thinks
      // that the network is slow, and delays everything.
      const pause = Math.ceil((performance.now() - this.last.at) * ticks[this.kind]);
      this.shift = { number: this.last.number + 1 - number, time: this.last.time + pause - time };
    }
    const own = Buffer.from(packet);
    own[1] = (packet[1] & 0x80) | codec.payload;
    own.writeUInt16BE((number + this.shift.number) & 0xffff, 2);
    own.writeUInt32BE((time + this.shift.time) >>> 0, 4);
    own.writeUInt32BE(this.ssrc, 8);
    this.last = { number: own.readUInt16BE(2), time: own.readUInt32BE(4), at: performance.now() };
    if (100 * Math.random() >= loss) this.send(own);
  }

  passClock(report) {
    if (!this.shift) return;
    const own = Buffer.from(report.subarray(0, 28));
    own[0] = 0x80;
    own.writeUInt16BE(6, 2);
    own.writeUInt32BE(this.ssrc, 4);
    own.writeUInt32BE((report.readUInt32BE(16) + this.shift.time) >>> 0, 16);
    this.send(own);
  }

  carry(stream) {
    this.source?.watchers.delete(this);
    this.stream = stream;
    this.source = stream?.[this.kind] ?? null;
    this.shift = null;
    this.source?.watchers.add(this);
    this.source?.ask(wholePicture(this.source.ssrc));
  }
}

// ---- Clients

// Returns the media lines of a session description. Each line lists the known codecs with the client's payload types,
// the client's preferred codec first.
const linesOf = (sdp) =>
  sdp
    .split(/^(?=m=)/m)
    .slice(1)
    .map((text) => {
      const kind = /^m=(\w+)/.exec(text)[1];
      const offered = new Map();
      for (const [, payload, name] of text.matchAll(/^a=rtpmap:(\d+) (\w+)/gm)) {
        if (offered.has(name) || !codecs[kind].includes(name)) continue;
        const profile = new RegExp(`^a=fmtp:${payload} (.*?)\r?$`, 'm').exec(text)?.slice(1) ?? [];
        offered.set(name, { name, payload: Number(payload), profile });
      }
      return {
        kind,
        mid: /^a=mid:(.*?)\r?$/m.exec(text)[1],
        direction: /^a=(sendonly|recvonly|sendrecv|inactive)\r?$/m.exec(text)?.[1] ?? 'sendrecv',
        offered: [...offered.values()],
      };
    });

class Client {
  constructor(number) {
    this.number = number;
    this.lines = new Map(); // media lines by their name ("mid") in the session description
    this.wishes = []; // streams that the client wants to watch, but that have no media line yet
    this.connection = new PeerConnection(`client-${number}`, { iceServers: [] });
    this.connection.onLocalDescription((sdp) => say({ client: number, answer: this.named(sdp) }));
    this.connection.onLocalCandidate((candidate, mid) =>
      say({
        client: number,
        candidate: candidate.replace(/^a=/, ''),
        line: [...this.lines.keys()].indexOf(mid),
      }),
    );
  }

  sourceOf(ssrc) {
    for (const { client, video, audio } of streams.values())
      if (client === this.number)
        for (const source of [video, audio]) if (source?.ssrc === ssrc) return source;
  }

  take(offer) {
    for (const line of linesOf(offer)) {
      if (!this.lines.has(line.mid)) this.lines.set(line.mid, new Line(this, line));
      const ours = this.lines.get(line.mid);
      ours.rests = line.direction === 'inactive';
      if (line.direction === 'inactive' && !ours.sends) ours.carry(null);
      if (line.direction !== 'recvonly' || ours.stream) continue;
      const wish = this.wishes.find((stream) => stream[line.kind]);
      if (wish) ours.carry(wish);
    }
    this.wishes = [];
    // Removes transport-wide congestion control from the offer. We never send its reports, but the sender would wait
    // for them.
    const known = offer.replace(
      /^a=(rtcp-fb:\S+ transport-cc|extmap:\S+ \S*transport-wide-cc\S*)\r?\n/gm,
      '',
    );
    this.connection.setRemoteDescription(known, 'offer');
  }

  // Writes into the server's session description which stream each media line sends.
  named(sdp) {
    return sdp
      .split(/^(?=m=)/m)
      .map((text) => {
        const line = this.lines.get(/^a=mid:(.*?)\r?$/m.exec(text)?.[1]);
        const ours = text.replaceAll('{stream}', line?.stream?.id ?? '-');
        return line?.rests ? ours.replace(/^a=(sendonly|recvonly)/m, 'a=inactive') : ours;
      })
      .join('');
  }

  end() {
    for (const line of this.lines.values()) line.source?.watchers.delete(line);
    for (const stream of [...streams.values()]) if (stream.client === this.number) end(stream.id);
    this.connection.close();
    clients.delete(this.number);
  }
}

function clientOf(number) {
  if (!clients.has(number)) clients.set(number, new Client(number));
  return clients.get(number);
}

function end(id) {
  const stream = streams.get(id);
  streams.delete(id);
  for (const client of clients.values())
    for (const line of client.lines.values()) if (line.stream && line.stream === stream) line.carry(null);
}

function follow(order) {
  if ('loss' in order) loss = order.loss;
  const { client: number } = order;
  if (order.reset) clients.get(number)?.end();
  if (order.offer) clientOf(number).take(order.offer);
  if (order.candidate)
    clientOf(number).connection.addRemoteCandidate(
      order.candidate,
      [...clientOf(number).lines.keys()][order.line] ?? '0',
    );
  if (order.begin) {
    const { begin: id, ssrc, sound } = order;
    end(id);
    streams.set(id, { id, client: number, video: new Source(ssrc), audio: sound ? new Source(sound) : null });
  }
  if (order.end) end(order.end);
  if (order.watch && streams.has(order.watch)) clientOf(number).wishes.push(streams.get(order.watch));
  if (order.leave)
    for (const line of clientOf(number).lines.values()) if (line.stream?.id === order.leave) line.carry(null);
}

setInterval(() => {
  for (const stream of streams.values())
    for (const source of [stream.video, stream.audio]) source?.report();
}, 500);

setInterval(() => {
  for (const stream of streams.values())
    for (const source of [stream.video, stream.audio]) source?.askAgain();
}, askAgainEvery);

createInterface({ input: process.stdin })
  .on('line', (line) => follow(JSON.parse(line)))
  .on('close', () => process.exit());
