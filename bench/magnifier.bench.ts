import { launchBrowser, openPhone } from '../e2e/phone';
import { startServer } from '../server/start';
import { judge } from './compare';
import { buildPage } from './own-page';

const ROUNDS = 9;
const SLOWER = 4;
const MOVES = 90;

/** A point on a photo that a finger puts exactly where it belongs, and a bare spot that it moves over the same photo. */
const PAGE = `
  import { createElement as element, useState } from 'react';
  import { createRoot } from 'react-dom/client';
  import { flushSync } from 'react-dom';
  import { Image, View } from 'react-native';
  import { photoPointPreference } from '@/features/together/photo-point/look/appearance';
  import { PhotoPointFullscreen } from '@/features/together/photo-point/photo/fullscreen';
  import { InsetsProvider, initialInsets } from '@/platform/window-frame';

  function Bare({ photo }) {
    const [{ x, y }, move] = useState({ x: 200, y: 300 });
    const follow = ({ nativeEvent: { pageX, pageY } }) => move({ x: pageX, y: pageY });
    return element(View, {
        style: { width: 412, height: 309, marginTop: 250, touchAction: 'none' },
        onStartShouldSetResponder: () => true, onResponderGrant: follow, onResponderMove: follow,
      },
      element(Image, { source: photo, style: { width: 412, height: 309 } }),
      element(View, { style: {
        position: 'absolute', top: -250, left: 0, width: 60, height: 60, borderRadius: 30, backgroundColor: '#df6b00',
        pointerEvents: 'none', transform: [{ translateX: x - 30 }, { translateY: y - 30 }],
      } }));
  }
  function Magnified({ photo }) {
    const [point, onPoint] = useState({ x: 0.5, y: 0.5 });
    return element(PhotoPointFullscreen,
      { photo: { source: photo, ratio: 4 / 3 }, label: '', point, onPoint, isPrecise: true, onClose() {} });
  }

  const canvas = new OffscreenCanvas(1600, 1200);
  const pen = canvas.getContext('2d');
  for (let spot = 0; spot < 9000; spot++) {
    pen.fillStyle = 'hsl(' + Math.random() * 360 + ' 60% 50% / 0.5)';
    pen.fillRect(Math.random() * 1600, Math.random() * 1200, 30, 30);
  }
  const content = canvas.convertToBlob({ type: 'image/jpeg' });
  const ways = { bare: Bare, magnified: Magnified };
  globalThis.draw = async way => {
    // The look with the largest lens.
    await photoPointPreference.save('field');
    globalThis.shown?.unmount();
    const photo = { uri: URL.createObjectURL(await content) };
    const place = document.body.appendChild(document.createElement('div'));
    place.style = 'position: fixed; inset: 0; display: flex';
    globalThis.shown = createRoot(place);
    const page = element(View, { style: { width: 412, height: 915 } }, element(ways[way], { photo }));
    flushSync(() => shown.render(element(InsetsProvider, { initialMetrics: initialInsets }, page)));
    await new Promise(resolve => setTimeout(resolve, 400));
  };
  globalThis.countFrames = () => {
    let frames = 0;
    let isOver = false;
    const look = () => { if (!isOver) { frames++; requestAnimationFrame(look); } };
    requestAnimationFrame(look);
    const start = performance.now();
    globalThis.lostFrames = () => { isOver = true; return Math.max(0, (performance.now() - start) * 0.06 - frames); };
  };`;

declare const draw: (way: string) => Promise<void>;
declare const countFrames: () => void;
declare const lostFrames: () => number;

const server = await startServer({ site: buildPage('magnifier-page', PAGE), development: true, log: () => {} });
const browser = await launchBrowser();
try {
  const page = await openPhone(browser, server.url);
  await page.goto('/');
  const device = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    device.send('Input.dispatchTouchEvent', { type, touchPoints });
  const lostWith = async (way: string) => {
    await page.evaluate(name => draw(name), way);
    await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWER });
    await touch('touchStart', { x: 206, y: 420 });
    await page.evaluate(() => countFrames());
    for (let move = 0; move < MOVES; move++) {
      await touch('touchMove', { x: 206 + 130 * Math.sin(move / 9), y: 420 + 60 * Math.cos(move / 7) });
    }
    const lost = await page.evaluate(() => lostFrames());
    await touch('touchEnd');
    await device.send('Emulation.setCPUThrottlingRate', { rate: 1 });
    // One more for each: where none is lost, none can be counted.
    return lost + 1;
  };
  const rounds: [number, number][] = [];
  for (let round = 0; round <= ROUNDS; round++) rounds.push([await lostWith('bare'), await lostWith('magnified')]);
  judge('frames lost while a point moves under the magnifier, against a bare spot', 1 / 2, rounds.slice(1));
} finally {
  await browser.close();
  await server.close();
}
