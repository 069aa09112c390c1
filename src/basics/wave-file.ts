const HEADER_BYTES = 44;

/** A sound of one channel as a WAV file. `rate` is samples a second. */
export function waveFile(samples: Int16Array, rate: number): Uint8Array {
  const file = new DataView(new ArrayBuffer(HEADER_BYTES + samples.length * 2));
  const write = (at: number, name: string) => {
    for (let index = 0; index < name.length; index++) file.setUint8(at + index, name.charCodeAt(index));
  };
  write(0, 'RIFF');
  file.setUint32(4, file.byteLength - 8, true);
  write(8, 'WAVEfmt ');
  file.setUint32(16, 16, true);
  // Whole numbers, one channel.
  file.setUint16(20, 1, true);
  file.setUint16(22, 1, true);
  file.setUint32(24, rate, true);
  file.setUint32(28, rate * 2, true);
  file.setUint16(32, 2, true);
  file.setUint16(34, 16, true);
  write(36, 'data');
  file.setUint32(40, samples.length * 2, true);
  samples.forEach((sample, index) => {
    file.setInt16(HEADER_BYTES + index * 2, sample, true);
  });
  return new Uint8Array(file.buffer);
}
