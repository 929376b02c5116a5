// Generates the speech for the three sound packs of the program:
// node scripts/speak.mjs <folder>
//
// For each text "speech.EVENT" in locales/, writes <folder>/PACK/LANGUAGE/EVENT.wav. Frequent events get soft notes
// instead of words. Existing files are kept if they would be generated in the same way.
import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);
const folder = process.argv[2];
const rate = 16000; // samples per second, as in the files of pico2wave
const loudness = -22; // average loudness of the voice, in dB below full scale

// `size` is the length of the speaker's throat, compared with that of the recorded voice. A longer throat sounds
// male. `pitch` is the pitch of the voice.
const packs = {
  speech: { size: 1, pitch: 1.05 },
  speech_female: { size: 0.9, pitch: 1.2 },
  speech_male: { size: 1.19, pitch: 0.68 },
};
const languages = { de: 'de-DE', en: 'en-GB', es: 'es-ES', it: 'it-IT' };
// spells English words so that the German voice pronounces them correctly
const spelling = { de: { Channel: 'Tschännel', Server: 'Sörwer' } };

// Whether the better voice, pico2wave, is installed. Not every system offers it.
const hasVoice = await run('pico2wave', ['--usage']).then(
  () => true,
  ({ code }) => code !== 'ENOENT',
);

async function speak(text, language, { size, pitch }, file) {
  const raw = `${file}.raw.wav`;
  for (const [word, sound] of Object.entries(spelling[language] ?? {})) text = text.replaceAll(word, sound);
  if (!hasVoice) {
    await run('espeak-ng', ['-v', language, '-p', 50 * pitch, '-s', 155 * size, '-w', raw, text]);
    return master(raw, size, file);
  }
  const spoken = `<pitch level="${Math.round(100 * size * pitch)}"><speed level="${Math.round(108 * size)}">${text}</speed></pitch>`;
  await run('pico2wave', ['-l', languages[language], '-w', raw, spoken]);
  await master(raw, size, file);
}

const notes = { 'message.sent': [659, 880], 'message.received': [880, 659] }; // the notes' frequencies in Hz
const playNotes = (frequencies, file) => {
  const note = (frequency) => `|sox -n -r ${rate} -b 16 -c 1 -p synth 0.11 sine ${frequency} fade q 0.01 0.11 0.08`;
  return run('sox', [...frequencies.map(note), file, 'gain', '-15']);
};

// Removes the silence around the words, gives all texts the same loudness, and fades both ends to avoid clicks.
async function master(raw, size, file) {
  // a compressor, which makes loud vowels softer
  const evenly = ['compand', '0.005,0.08', '6:-60,-60,-30,-22,-10,-14,0,-10', '0', '-20', '0.005'];
  const end = (fade) => ['silence', '1', '0.01', '0.5%', 'fade', 'q', fade, 'reverse'];
  const effects = ['speed', 1 / size, 'rate', '-h', rate, 'highpass', 90, ...evenly, ...end(0.008), ...end(0.03)];
  const { stdout } = await run('sox', [raw, '-t', 'f32', '-', ...effects], { encoding: 'buffer' });
  rmSync(raw);
  const sound = new Float32Array(Uint8Array.from(stdout).buffer);
  const average = Math.sqrt(sound.reduce((sum, sample) => sum + sample * sample, 0) / sound.length);
  if (!(average > 0)) throw new Error(`${file} is silent`);
  const gain = (32768 * 10 ** (loudness / 20)) / average;
  writeFileSync(file, wave(Int16Array.from(sound, (sample) => Math.max(-32768, Math.min(32767, sample * gain)))));
}

function wave(samples) {
  const header = Buffer.from('RIFF....WAVEfmt ....................data....');
  header.writeUInt32LE(36 + samples.byteLength, 4);
  header.writeUInt32LE(16, 16);
  [1, 1, rate, 0, 2 * rate, 0, 2, 16].forEach((value, i) => header.writeUInt16LE(value, 20 + 2 * i));
  header.writeUInt32LE(samples.byteLength, 40);
  return Buffer.concat([header, Buffer.from(samples.buffer)]);
}

const manifest = join(folder, '..', 'spoken.json');
const read = (file) => {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
};
const script = readFileSync(new URL(import.meta.url), 'utf8') + hasVoice;
const before = read(manifest);
const known = before.script === script ? before.spoken : {};
const spoken = {};
const work = [];
const textsOf = (language) => read(new URL(`../locales/${language}.json`, import.meta.url));
const english = Object.entries(textsOf('en')).filter(([key]) => key.startsWith('speech.'));
for (const language of Object.keys(languages)) {
  const texts = textsOf(language);
  if (Object.keys(texts).length === 0) continue;
  for (const [pack, voice] of Object.entries(packs)) {
    const add = (event, sound, make) => {
      const file = `${pack}/${language}/${event}.wav`;
      spoken[file] = String(sound);
      if (known[file] !== spoken[file]) work.push(() => make(join(folder, file)));
    };
    // If a text has no translation, it is spoken in English.
    for (const [key, text] of english)
      add(key.slice('speech.'.length), texts[key] ?? text, (file) =>
        speak(texts[key] ?? text, key in texts ? language : 'en', voice, file),
      );
    for (const [event, frequencies] of Object.entries(notes))
      add(event, frequencies, (file) => playNotes(frequencies, file));
  }
}
for (const gone of Object.keys(known).filter((file) => !(file in spoken))) rmSync(join(folder, gone), { force: true });

for (const file of Object.keys(spoken)) mkdirSync(dirname(join(folder, file)), { recursive: true });
await Promise.all(
  Array.from({ length: availableParallelism() }, async () => {
    for (let next; (next = work.pop()); ) await next();
  }),
);
writeFileSync(manifest, JSON.stringify({ script, spoken }));
