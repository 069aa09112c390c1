import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';

declare const device: typeof import('@/basics/playback-claim') &
  typeof import('@/native/android-runtime') &
  typeof import('@/native/media-module') &
  typeof import('@/platform/camera-view') &
  typeof import('@/platform/files') &
  typeof import('@/platform/media-picker') &
  typeof import('@/platform/voice-player') &
  typeof import('@/platform/voice-recorder') &
  typeof import('react') &
  typeof import('react-dom/client');

async function loadDevice(page: Page) {
  await page.context().grantPermissions(['microphone', 'camera']);
  await loadModules(
    page,
    'device',
    `export { claimVoicePlayback } from '@/basics/playback-claim';
    export { androidRuntime } from '@/native/android-runtime';
    export { mediaModule } from '@/native/media-module';
    export { CameraView } from '@/platform/camera-view';
    export { files } from '@/platform/files';
    export { mediaPicker } from '@/platform/media-picker';
    export { createVoicePlayer } from '@/platform/voice-player';
    export { createVoiceRecorder } from '@/platform/voice-recorder';
    export { createElement, createRef } from 'react';
    export { createRoot } from 'react-dom/client';`,
  );
}

/** Nothing but the header of a PNG of that size. */
function pngHeader(width: number, height: number): Buffer {
  const header = Buffer.alloc(64);
  header.write('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1');
  header.writeUInt32BE(width, 16);
  header.writeUInt32BE(height, 20);
  return header;
}

browserTest('pictures are known by their first bytes when they are picked', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const pick = async (...chosen: { name: string; mimeType: string; buffer: Buffer }[]) => {
    const opened = anna.waitForEvent('filechooser');
    const answer = anna.evaluate(() => {
      const leftOut: string[] = [];
      const onUnusable = (name: string) => leftOut.push(name);
      return device.mediaPicker.pickFiles({ types: ['image/*', 'video/*'], several: true, onUnusable }).then(
        picked => [...picked.map(({ name, mimeType, size }) => [name, mimeType, size]), ...leftOut],
        (error: Error) => error.message,
      );
    });
    await (await opened).setFiles(chosen);
    return await answer;
  };
  const film = { name: 'Море 1.mp4', mimeType: 'video/mp4', buffer: Buffer.alloc(3) };
  const misnamed = { name: 'a.jpg', mimeType: 'image/jpeg', buffer: pngHeader(30, 20) };
  const page = { name: 'b.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(`<html>${'a'.repeat(99)}`) };
  const bomb = { name: 'c.png', mimeType: 'image/png', buffer: pngHeader(30_000, 30_000) };
  expect(await pick(film, misnamed)).toEqual([
    ['Море 1.mp4', 'video/mp4', 3],
    ['a.jpg', 'image/png', 64],
  ]);
  expect(await pick(page, misnamed)).toEqual([['a.jpg', 'image/png', 64], 'b.jpg']);
  // A video of gigabytes is read where it lies.
  const retained = await anna.evaluate(async () => {
    const { androidRuntime, files } = device;
    const source = URL.createObjectURL(new Blob(['film']));
    const inPlace = await androidRuntime().retainPickedVideo!(source, 'a.mp4', 4, false, 0);
    const { uri, ...answer } = await androidRuntime().retainPickedVideo!(source, 'a.mp4', 4, true, 0);
    const text = await files.readText(uri);
    await files.remove(uri);
    const takesNoRoom = !inPlace.owned && inPlace.uri === source;
    return { ...answer, takesNoRoom, isOwn: uri.startsWith(files.cache), text, after: await files.info(uri) };
  });
  const ownCopy = { size: 4, owned: true, needsCopy: false, isOwn: true, text: 'film', after: null };
  expect(retained).toEqual({ ...ownCopy, takesNoRoom: true });
  expect(await pick(page)).toBe('Неподдерживаемый формат фотографии.');
  expect(await pick(bomb)).toBe('Файл превышает ограничения сжатия. Файл не отправлен.');
});

browserTest('a photo is sent upright, in its size, without the place', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const result = await anna.evaluate(async () => {
    const { files, mediaModule } = device;
    // Taken with the phone held upright: stored lying, red on the left, with a note to turn it.
    const canvas = new OffscreenCanvas(4000, 3000);
    const pen = canvas.getContext('2d')!;
    pen.fillStyle = 'red';
    pen.fillRect(0, 0, 2000, 3000);
    const photo = await canvas.convertToBlob({ type: 'image/jpeg' });
    const notes = 'Exif\0\0MM\0*\0\0\0\b\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0GPS 55.75 37.61';
    const segment = Uint8Array.from(`\xff\xe1\0${String.fromCharCode(notes.length + 2)}${notes}`, letter =>
      letter.charCodeAt(0),
    );
    const source = `${files.cache}photo.jpg`;
    const content = new Blob([photo.slice(0, 2), segment, photo.slice(2)]);
    await files.write(source, new Uint8Array(await content.arrayBuffer()));
    const limits = { maxEdge: 1600, maxPixels: 25e6, quality: 0.78, inputMaxBytes: 2e7, outputMaxBytes: 2e7 };
    const prepare = (changes: object) =>
      mediaModule().prepareImageWithLimit('1', source, { mime: 'image/jpeg', ...limits, ...changes });
    const { uri, ...facts } = await prepare({});
    const bytes = await files.read(uri);
    const drawn = await createImageBitmap(new Blob([bytes]));
    const look = new OffscreenCanvas(drawn.width, drawn.height).getContext('2d')!;
    look.drawImage(drawn, 0, 0);
    const failures = await Promise.all(
      [{ mime: 'image/png' }, { maxPixels: 11e6 }].map(changes =>
        prepare(changes).catch((error: Error) => error.message),
      ),
    );
    const { write } = files;
    files.write = () => Promise.reject(new Error('No space left on device'));
    failures.push(await prepare({}).catch((error: Error) => error.message));
    files.write = write;
    // Already as small as it gets: callers prefer such a source, unless the copy is smaller.
    const small = await createImageBitmap(photo, { resizeWidth: 400, resizeHeight: 300 });
    const page = new OffscreenCanvas(400, 300);
    page.getContext('2d')!.drawImage(small, 0, 0);
    const packed = await page.convertToBlob({ type: 'image/jpeg', quality: 0.1 });
    const noted = new Blob([packed.slice(0, 2), segment, packed.slice(2)]);
    await files.write(source, new Uint8Array(await noted.arrayBuffer()));
    const { uri: bare } = await prepare({});
    const saved = noted.size - (await files.info(bare))!.size;
    const preview = await mediaModule().preparePreview!(source, false, `${files.cache}preview.png`);
    return {
      facts,
      size: [drawn.width, drawn.height],
      top: look.getImageData(600, 100, 1, 1).data[0]! > 200,
      bottom: look.getImageData(600, 1500, 1, 1).data[0]! > 200,
      notes: /Exif|GPS/.test(new TextDecoder('latin1').decode(bytes)),
      failures,
      preview,
      saved,
      left: (await files.list(files.cache)).length,
    };
  });
  expect(result).toEqual({
    facts: { width: 3000, height: 4000, mime: 'image/jpeg', retainedOriginal: false },
    size: [1200, 1600],
    top: true,
    bottom: false,
    notes: false,
    failures: [
      'Сжатие этого файла недоступно на этом устройстве. Файл не отправлен.',
      'Файл превышает ограничения сжатия. Файл не отправлен.',
      'No space left on device',
    ],
    preview: { width: 300, height: 400 },
    saved: 'GPS 55.75 37.61'.length,
    left: 4,
  });
});

browserTest('what was said before the page was killed can be heard', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const { uri, loudest, wasSilenced } = await anna.evaluate(async () => {
    const { androidRuntime, claimVoicePlayback, createVoiceRecorder, files } = device;
    const music = claimVoicePlayback(() => {});
    await androidRuntime().beginRecordingAudio('a');
    const recorder = await createVoiceRecorder({ metering: true });
    // The disk is full for a moment, just when the beginning of the file comes.
    const { append } = files;
    files.append = () => {
      files.append = append;
      return Promise.reject(new Error('No space left on device'));
    };
    recorder.record();
    let loudest = -160;
    // The microphone beeps for a moment only, which a busy machine may miss.
    for (let size = 0; size < 8000 || (loudest <= -40 && size < 100_000); ) {
      size = (await files.info(recorder.uri!))?.size ?? 0;
      loudest = Math.max(loudest, recorder.metering() ?? -160);
      await new Promise(next => setTimeout(next, 20));
    }
    return { uri: recorder.uri!, loudest, wasSilenced: !music.current() };
  });
  expect(wasSilenced).toBe(true);
  expect(loudest).toBeGreaterThan(-40);

  await anna.reload();
  await loadDevice(anna);
  const heard = await anna.evaluate(async uri => {
    const { androidRuntime, claimVoicePlayback, createVoicePlayer, files } = device;
    const contexts: AudioContext[] = [];
    globalThis.AudioContext = class extends AudioContext {
      constructor() {
        super();
        contexts.push(this);
      }
    };
    const player = createVoicePlayer((await files.open(uri)).url, 50);
    const loud = new Promise<void>(resolve =>
      player.watchSound(samples => Array.from(samples).some(Boolean) && resolve()),
    );
    claimVoicePlayback(() => player.pause());
    const hasty = player.play();
    player.pause();
    await hasty;
    await player.play();
    await androidRuntime().beginAudio('speaker');
    const inCall = player.isPlaying;
    const seen: string[] = [];
    const ended = new Promise<void>(resolve => {
      player.watch(({ isPlaying, hasEnded }) => {
        seen.push(`${isPlaying} ${hasEnded}`);
        if (hasEnded) resolve();
      });
    });
    player.setRate(2);
    await player.play();
    const { duration } = player;
    await player.seek(duration - 0.4);
    const sought = duration - player.position;
    await Promise.all([ended, loud]);
    // The device's sound goes off again.
    while (contexts[0]!.state !== 'suspended') await new Promise(next => setTimeout(next, 20));
    return { inCall, duration, sought, last: seen.slice(-2) };
  }, uri);
  expect(heard.inCall).toBe(false);
  expect(heard.duration).toBeGreaterThan(1);
  expect(heard.sought).toBeLessThan(0.41);
  expect(heard.last).toEqual(['false false', 'false true']);
});

browserTest('a voice is MPEG-4 also where the browser records none', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const recording = await anna.evaluate(async () => {
    const { createVoiceRecorder, createVoicePlayer, files } = device;
    const { isTypeSupported } = MediaRecorder;
    MediaRecorder.isTypeSupported = type => !type.includes('mp4') && isTypeSupported(type);
    const recorder = await createVoiceRecorder({ metering: false });
    recorder.record();
    await new Promise(next => setTimeout(next, 1500));
    await recorder.stop();
    const player = createVoicePlayer((await files.open(recorder.uri!)).url);
    const duration = await new Promise<number>(resolve => player.watch(status => resolve(status.duration)));
    return { duration, content: new TextDecoder('latin1').decode(await files.read(recorder.uri!)) };
  });
  expect(recording.content).toMatch(/^....ftyp.*mp4a/s);
  expect(recording.duration).toBeGreaterThan(1);
});

browserTest('the screen stays on when one recording follows another', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const held = await anna.evaluate(async () => {
    // The browser under test has no screen.
    const locks = new Set<EventTarget>();
    navigator.wakeLock.request = async () => {
      const lock = new EventTarget();
      locks.add(lock);
      const release = async () => void (locks.delete(lock) && lock.dispatchEvent(new Event('release')));
      return Object.assign(lock, { release }) as unknown as WakeLockSentinel;
    };
    const turn = (change: string) => device.mediaModule().setRecordingScreenAwake!(change[0]!, change[1] === '+');
    const seen: number[] = [];
    for (const changes of [['1+'], ['1-', '2+'], ['2-']]) {
      await Promise.all(changes.map(turn));
      await new Promise(next => setTimeout(next));
      seen.push(locks.size);
    }
    return seen;
  });
  expect(held).toEqual([1, 1, 0]);
});

browserTest('a camera gives photos, and round videos that every phone plays', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const result = await anna.evaluate(async () => {
    const { CameraView, createElement, createRef, createRoot, files, mediaModule } = device;
    const camera = createRef<import('@/platform/camera-view').CameraHandle>();
    const root = createRoot(document.body);
    const show = (mode: 'picture' | 'video', facing: 'front' | 'back') =>
      new Promise<void>((onReady, fail) => {
        const wanted = { mode, facing, videoQuality: '720p', bitsPerSecond: 1_800_000 } as const;
        const onFailure = (message: string) => fail(new Error(message));
        const style = { width: 300, height: 300 };
        root.render(createElement(CameraView, { key: mode, ref: camera, ...wanted, onReady, onFailure, style }));
      });
    await show('picture', 'back');
    const photo = await camera.current!.takePicture(1);
    await show('video', 'front');
    const video = await camera.current!.record({ seconds: 2, bytes: 20_000_000 });
    root.render(null);

    const media = mediaModule();
    const prepare = (key: string, seconds: number) =>
      media.prepareVideo(key, video!, 480, 480, 900_000, 64_000, seconds, true);
    const round = await media.inspectChatVideo!(await prepare('1', 60), 2 ** 31);
    const tooLong = await prepare('2', 1).catch((error: Error) => error.message);
    const cancelled = prepare('3', 60).catch((error: Error) => error.message);
    setTimeout(() => media.cancel('3'), 200);
    return {
      hasPhoto: photo.width > 1000 && (await files.info(photo.uri)) !== null,
      round: [round.width, round.height, Math.round(round.duration), round.hasAudio, round.compatibleMp4],
      failures: [tooLong, await cancelled],
      left: (await files.list(files.cache)).length,
    };
  });
  expect(result).toEqual({
    hasPhoto: true,
    round: [480, 480, 2, true, true],
    failures: ['Видео превышает допустимую длительность.', 'Подготовка файла отменена. Файл не отправлен.'],
    // What the camera itself has taken is nowhere on the disk.
    left: 1,
  });
});
