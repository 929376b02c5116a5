// Speaks the three sound packs that come with the program: node scripts/speak.mjs <folder>
//
// Writes <folder>/PACK/LANGUAGE/EVENT.wav for every text "speech.EVENT" in locales/, and soft notes for what happens
// too often for words. What has been made before in the same way stays as it is.
import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);
const folder = process.argv[2];
const loudness = -20; // of the voice on average, in dB below the loudest possible

const flite = (voice, pitch, stretch) => (text, file) =>
  run('flite', ['-voice', voice, '--setf', `int_f0_target_mean=${pitch}`, '--setf', `duration_stretch=${stretch}`, '-t', text, '-o', file]);
const espeak = (voice, pitch) => (text, file) =>
  run('espeak-ng', ['-v', voice, '-p', pitch, '-s', 155, '-w', file, text]);

const voices = {
  'speech/en': flite('slt', 165, 0.95),
  'speech_female/en': flite('slt', 205, 0.9),
  'speech_male/en': flite('rms', 105, 0.9),
  'speech/de': espeak('de+f2', 40),
  'speech_female/de': espeak('de+f5', 55),
  'speech_male/de': espeak('de+m3', 35),
};

const notes = { 'message.sent': [659, 880], 'message.received': [880, 659] }; // Hz
const playNotes = (frequencies, file) => {
  const note = (frequency) => `|sox -n -r 16000 -b 16 -c 1 -p synth 0.11 sine ${frequency} fade q 0.01 0.11 0.08`;
  return run('sox', [...frequencies.map(note), file, 'gain', '-14']);
};

// Only the words, equally loud, and without a click at either end.
async function master(raw, file) {
  const trimmed = `${raw}.wav`;
  const ends = ['silence', '1', '0.01', '0.5%', 'reverse'];
  await run('sox', [raw, trimmed, 'highpass', '90', ...ends, ...ends]);
  const { stderr } = await run('sox', [trimmed, '-n', 'stats']);
  const average = Number(/^RMS lev dB\s+(\S+)/m.exec(stderr)?.[1]);
  if (!Number.isFinite(average)) throw new Error(`${file} is silent`);
  const finish = ['gain', '-l', loudness - average, 'rate', '-h', '16k', 'fade', 'q', '0.008', '-0', '0.03'];
  await run('sox', [trimmed, '-b', '16', file, ...finish]);
  [raw, trimmed].forEach((each) => rmSync(each));
}

const manifest = join(folder, '..', 'spoken.json');
const read = (file) => {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
};
const script = readFileSync(new URL(import.meta.url), 'utf8');
const before = read(manifest);
const known = before.script === script ? before.spoken : {};
const spoken = {};
const work = [];
for (const [place, speak] of Object.entries(voices)) {
  const texts = read(new URL(`../locales/${place.split('/')[1]}.json`, import.meta.url));
  for (const [key, text] of Object.entries(texts).filter(([each]) => each.startsWith('speech.'))) {
    const file = `${place}/${key.slice('speech.'.length)}.wav`;
    spoken[file] = text;
    if (known[file] !== text) work.push({ file: join(folder, file), text, speak });
  }
  for (const [event, frequencies] of Object.entries(notes)) {
    const file = `${place}/${event}.wav`;
    spoken[file] = String(frequencies);
    if (known[file] !== spoken[file]) work.push({ file: join(folder, file), frequencies });
  }
}
for (const gone of Object.keys(known).filter((file) => !(file in spoken))) rmSync(join(folder, gone), { force: true });

await Promise.all(
  Array.from({ length: availableParallelism() }, async () => {
    for (let next; (next = work.pop()); ) {
      const { file, text, speak, frequencies } = next;
      mkdirSync(dirname(file), { recursive: true });
      if (frequencies) {
        await playNotes(frequencies, file);
        continue;
      }
      await speak(text, `${file}.raw.wav`);
      await master(`${file}.raw.wav`, file);
    }
  }),
);
writeFileSync(manifest, JSON.stringify({ script, spoken }));
