// Makes the app's sounds and writes them into assets/sounds/:  npx tsx art/sounds/make.ts [file]
// Prints the length, loudness and highest peak of each. All are equally loud, but for those that answer a touch.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createMp3Encoder } from 'wasm-media-encoders';
import { PROJECT } from '../../scripts/run-program';
import { loudness } from './loudness';
import { score } from './score';
import { RATE } from './synth';

const LOUDNESS = -18;
const HIGHEST_PEAK = 0.95;
/** Heard all day long, and close to the ear: softer than the others by so many decibels. */
const SOFTER: Readonly<Record<string, number>> = { 'button.wav': 8, 'sent-knock.wav': 4 };

const folder = join(PROJECT, 'assets/sounds');
const encoder = await createMp3Encoder();
mkdirSync(folder, { recursive: true });
for (const [name, compose] of Object.entries(score)) {
  if (process.argv[2] && process.argv[2] !== name) continue;
  const { samples } = compose();
  const gain = 10 ** ((LOUDNESS - (SOFTER[name] ?? 0) - loudness(samples)) / 20);
  const sound = Float32Array.from(samples, sample => sample * gain);
  const peak = sound.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  if (peak > HIGHEST_PEAK) throw new Error(`${name} would be distorted: its peak is ${peak.toFixed(2)}`);
  const file = name.endsWith('.mp3') ? mp3(sound) : wav(sound);
  writeFileSync(join(folder, name), file);
  const seconds = (sound.length / RATE).toFixed(2);
  const level = loudness(Float64Array.from(sound)).toFixed(1);
  console.log(`${name}  ${seconds} s, ${level} LUFS, peak ${peak.toFixed(2)}, ${(file.length / 1024).toFixed(1)} KB`);
}

function wav(sound: Float32Array): Buffer {
  const header = Buffer.alloc(44);
  header.write('RIFF\0\0\0\0WAVEfmt ', 'latin1');
  header.writeUInt32LE(36 + sound.length * 2, 4);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(RATE * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(sound.length * 2, 40);
  const data = Buffer.alloc(sound.length * 2);
  sound.forEach((sample, index) => {
    data.writeInt16LE(Math.round(sample * 32_767), index * 2);
  });
  return Buffer.concat([header, data]);
}

function mp3(sound: Float32Array): Buffer {
  encoder.configure({ sampleRate: RATE, channels: 1, bitrate: 48 });
  // The encoder's answers lie in its own memory, which the next call writes over.
  return Buffer.concat([Buffer.from(encoder.encode([sound])), Buffer.from(encoder.finalize())]);
}
