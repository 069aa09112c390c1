import { registerAacEncoder } from '@mediabunny/aac-encoder';
import { AudioBufferSource, BufferTarget, CanvasSource, Mp4OutputFormat, Output, Quality } from 'mediabunny';

/** Few, as each is drawn without a graphics card. */
const FRAME_RATE = 15;

/** Draws and sounds a video inside the page, and answers its address there. */
export async function makeClip(seconds: number, width: number, height: number): Promise<{ url: string; size: number }> {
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
  for (let frame = 0; frame < seconds * FRAME_RATE; frame++) {
    pen.fillStyle = `hsl(${frame} 60% 50%)`;
    pen.fillRect(0, 0, width, height);
    for (let square = 0; square < 40; square++) {
      pen.fillStyle = `hsl(${square * 37 + frame} 80% 50%)`;
      pen.fillRect((square * 131 + frame * 7) % width, (square * 89 + frame * 3) % height, width / 16, height / 12);
    }
    await picture.add(frame / FRAME_RATE, 1 / FRAME_RATE);
  }
  picture.close();
  await sounding;
  await output.finalize();
  const clip = new Blob([target.buffer!], { type: 'video/mp4' });
  return { url: URL.createObjectURL(clip), size: clip.size };
}
