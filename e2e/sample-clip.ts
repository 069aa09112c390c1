import { registerAacEncoder } from '@mediabunny/aac-encoder';
import { AudioBufferSource, BufferTarget, CanvasSource, Mp4OutputFormat, Output, Quality } from 'mediabunny';

/** Few, as each is drawn without a graphics card. */
const FRAME_RATE = 15;
const SPARE_POINTS = 997;

/** Draws and sounds a video inside the page, and answers its address there. `isNoisy` is a picture that nobody can compress. */
export function makeClip(...clip: Parameters<typeof filmClip>): ReturnType<typeof filmClip> {
  // Now and then the browser's encoder breaks off at such a picture, or beside too many others.
  return filmClip(...clip).catch(() => filmClip(...clip));
}

async function filmClip(
  seconds: number,
  width: number,
  height: number,
  isNoisy = false,
): Promise<{ url: string; size: number }> {
  registerAacEncoder();
  const canvas = new OffscreenCanvas(width, height);
  const target = new BufferTarget();
  const output = new Output({ format: new Mp4OutputFormat(), target });
  const picture = new CanvasSource(canvas, { codec: 'avc', quality: new Quality({ bitrate: 8_000_000 }) });
  const sound = new AudioBufferSource({ codec: 'aac', quality: new Quality({ bitrate: 128_000 }) });
  output.addVideoTrack(picture, { frameRate: FRAME_RATE });
  output.addAudioTrack(sound);
  await output.start();

  const studio = new OfflineAudioContext(2, 48_000 * seconds, 48_000);
  const oscillator = studio.createOscillator();
  oscillator.connect(studio.destination);
  oscillator.start();
  const sounding = studio
    .startRendering()
    .then(tone => sound.add(tone))
    .then(() => sound.close());

  const pen = canvas.getContext('2d')!;
  const noise = new Uint8ClampedArray(isNoisy ? 4 * (width * height + SPARE_POINTS) : 0).map(() => Math.random() * 256);
  for (let frame = 0; frame < seconds * FRAME_RATE; frame++) {
    pen.fillStyle = `hsl(${frame} 60% 50%)`;
    pen.fillRect(0, 0, width, height);
    for (let square = 0; square < 40; square++) {
      pen.fillStyle = `hsl(${square * 37 + frame} 80% 50%)`;
      pen.fillRect((square * 131 + frame * 7) % width, (square * 89 + frame * 3) % height, width / 16, height / 12);
    }
    if (isNoisy) {
      // The same points, each time so far from their places that the encoder doesn't find them again.
      const start = 4 * ((frame * 389) % SPARE_POINTS);
      pen.putImageData(new ImageData(noise.slice(start, start + 4 * width * height), width, height), 0, 0);
    }
    await picture.add(frame / FRAME_RATE, 1 / FRAME_RATE);
  }
  picture.close();
  await sounding;
  await output.finalize();
  const clip = new Blob([target.buffer!], { type: 'video/mp4' });
  return { url: URL.createObjectURL(clip), size: clip.size };
}

/** Small type that moves for half a second in every four, which begin with a key picture. It is silent. */
export async function makeScrolledClip(seconds: number, width: number, height: number): Promise<{ url: string }> {
  const canvas = new OffscreenCanvas(width, height);
  const target = new BufferTarget();
  const output = new Output({ format: new Mp4OutputFormat(), target });
  const picture = new CanvasSource(canvas, { codec: 'avc', quality: new Quality({ bitrate: 8_000_000 }) });
  output.addVideoTrack(picture, { frameRate: FRAME_RATE });
  await output.start();
  const type = new Uint8ClampedArray(4 * width * height).map(() => Math.random() * 256);
  const page = new ImageData(type, width, height);
  const pen = canvas.getContext('2d')!;
  for (let frame = 0; frame < seconds * FRAME_RATE; frame++) {
    const sinceScroll = frame % (4 * FRAME_RATE);
    if (sinceScroll < FRAME_RATE / 2) pen.putImageData(page, 0, (-37 * frame) % height);
    await picture.add(frame / FRAME_RATE, 1 / FRAME_RATE, { keyFrame: sinceScroll === 0 });
  }
  picture.close();
  await output.finalize();
  return { url: URL.createObjectURL(new Blob([target.buffer!], { type: 'video/mp4' })) };
}
