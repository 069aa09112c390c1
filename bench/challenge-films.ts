import { loadModules } from '../e2e/page-modules';
import { launchBrowser, openPhone } from '../e2e/phone';
import { startServer } from '../server/start';
import { buildPage } from './own-page';

const FILMS = 12;

/** The viewer of a challenge whose steps are all films that are on the device, and a bare video element. */
const PAGE = `
  import { createElement as element } from 'react';
  import { createRoot } from 'react-dom/client';
  import { View } from 'react-native';
  import { ViewerPage } from '@/features/together/challenge/panel/viewer-page';
  import { usePlayback } from '@/features/together/challenge/session/use-playback';
  import { InsetsProvider, initialInsets } from '@/platform/window-frame';

  const author = 'a'.repeat(64);
  const pause = () => new Promise(resolve => setTimeout(resolve));
  const stepOf = ({ size }, place) => ({
    packet: { kind: place ? 'entry' : 'start', comment: '', description: '', participantCount: 12 },
    entry: { author, message: { id: String(place).padStart(32, '0'), from: 'peer', text: '', time: 1e12 + place, attachment: {
      name: 'film.mp4', mime: 'video/mp4', kind: 'video', bytes: size, parts: 1, digest: String(place).padStart(64, '0') } } },
  });

  const chat = { attachmentData: async ({ attachment }) => {
    const { url } = films[Number(attachment.digest)];
    return { meta: attachment, bytes: new Uint8Array(await (await fetch(url)).arrayBuffer()) };
  } };

  function Viewer({ films }) {
    const contributions = films.map(stepOf);
    const thread = { root: contributions[0], contributions, participants: [author] };
    const playback = usePlayback(thread);
    globalThis.showFilm = playback.show;
    const session = { page: 'viewer', chat, playback, nameOf: () => 'Anna', photoOf() {}, back() {} };
    return element(View, { style: { width: 412, height: 915 } }, element(ViewerPage, { session, thread }));
  }

  const pictures = () => {
    const players = [...document.querySelectorAll('video')];
    globalThis.mostPlayers = Math.max(globalThis.mostPlayers ?? 0, players.length);
    const stills = [...document.querySelectorAll('img')].filter(({ complete, naturalWidth }) => complete && naturalWidth);
    return [...players.filter(({ readyState }) => readyState >= 2), ...stills].map(({ src }) => src);
  };
  const newPicture = async former => {
    while (pictures().every(picture => former.includes(picture))) await pause();
  };
  globalThis.open = async films => {
    const place = document.body.appendChild(document.createElement('div'));
    place.style = 'position: fixed; inset: 0; display: flex';
    createRoot(place).render(element(InsetsProvider, { initialMetrics: initialInsets }, element(Viewer, { films })));
    await newPicture([]);
  };
  globalThis.next = async place => {
    const start = performance.now();
    const former = pictures();
    showFilm(place);
    await newPicture(former);
    return performance.now() - start;
  };
  globalThis.bare = async ({ url }) => {
    const start = performance.now();
    const player = document.createElement('video');
    player.preload = 'auto';
    player.src = url;
    document.body.append(player);
    while (player.readyState < 2) await pause();
    const time = performance.now() - start;
    player.remove();
    player.removeAttribute('src');
    player.load();
    return time;
  };`;

type Film = { url: string; size: number };
declare const clips: typeof import('../e2e/sample-clip');
declare const films: Film[];
declare const open: (films: Film[]) => Promise<void>;
declare const next: (place: number) => Promise<number>;
declare const bare: (film: Film) => Promise<number>;
declare const mostPlayers: number;

/** How long each next film takes to its first picture, bare and in a challenge; and how many players there ever were at once. */
export async function watchFilms(): Promise<{ times: [bare: number, shown: number][]; players: number }> {
  const server = await startServer({ site: buildPage('challenge-page', PAGE), development: true, log: () => {} });
  const browser = await launchBrowser();
  try {
    const page = await openPhone(browser, server.url);
    // Nothing would ever be shown.
    page.on('pageerror', error => {
      throw error;
    });
    await page.goto('/');
    await loadModules(page, 'clips', `export * from './e2e/sample-clip';`);
    await page.evaluate(async count => {
      const made: Film[] = [];
      while (made.length < count) made.push(await clips.makeClip(3, 640, 360));
      Object.assign(globalThis, { films: made });
      // The first player of a page waits for its decoder.
      await bare(made[0]!);
      await open(made);
    }, FILMS);
    const times: [number, number][] = [];
    for (let place = 1; place < FILMS; place++) {
      // As long as a film is watched.
      await page.waitForTimeout(2000);
      const shown = await page.evaluate(place => next(place), place);
      times.push([await page.evaluate(place => bare(films[place]!), place), shown]);
    }
    return { times, players: await page.evaluate(() => mostPlayers) };
  } finally {
    await browser.close();
    await server.close();
  }
}
