import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { PeerSessionOptions } from '@/calls/session/peer-session';
import type { IceSignal } from '@/model/calls/ice-signal';
import type { SessionDescription } from '@/model/calls/session-description';
import { RELAYED_HOST } from '../server/relay/relay';
import { browserTest, type Stage } from './browser-test';
import { press } from './buttons';
import { openChat } from './home-steps';
import { BARE_PAGE, bundleModules, loadModules } from './page-modules';
import { contactAddresses, devicesOn, hears, openPhones, sees, watchCalls } from './received-media';
import { startTestRelay, type TestRelay } from './test-relay';

declare const calls: typeof import('./call-side');
declare const side: import('./call-side').CallSide;

const SESSION = 'a'.repeat(32);
/** Nobody answers there: within one machine the two find each other without it. */
const NO_RELAY = { urls: ['turn:127.0.0.1:9'], username: 'nobody', credential: 'nothing' };
/** A way to a device that passes no relay, or the address that a relayed one was asked for from. */
const OWN_ADDRESS = / typ (host|srflx|prflx)| raddr (?!0\.0\.0\.0)|c=IN IP\d (?!0\.0\.0\.0)/;

type Routing = PeerSessionOptions['routing'];

/** Two pages, each with its side of a call, and what they tell each other. */
type Line = { anna: Page; boris: Page; isOpen: boolean; said: { by: Page; what: SessionDescription | IceSignal }[] };

async function connectPages(
  { open }: Stage,
  [ofAnna, ofBoris]: readonly [Routing, Routing] = ['direct-preferred', 'direct-preferred'],
  relay?: TestRelay,
): Promise<Line> {
  const line: Line = {
    anna: await open('Anna', BARE_PAGE),
    boris: await open('Boris', BARE_PAGE),
    isOpen: true,
    said: [],
  };
  const prepare = async (page: Page, other: Page, routing: Routing) => {
    await page.context().grantPermissions(['microphone', 'camera']);
    await watchCalls(page);
    await page.exposeFunction('carry', async (what: IceSignal) => {
      if (!line.isOpen) throw new Error('No network');
      line.said.push({ by: page, what });
      await other.evaluate(signal => side.session.receiveIce(signal), what);
    });
    await page.reload();
    await loadModules(page, 'calls', `export * from './e2e/call-side';`);
    await page.evaluate(options => Object.assign(globalThis, { side: new calls.CallSide(options) }), {
      iceServers: [relay?.server ?? NO_RELAY],
      routing,
    });
  };
  await prepare(line.anna, line.boris, ofAnna);
  await prepare(line.boris, line.anna, ofBoris);
  return line;
}

/** Anna calls, and Boris takes the call. */
async function call({ anna, boris, said }: Line, isVideo = false): Promise<void> {
  const offer = await anna.evaluate(([session, isVideo]) => side.session.offer(session, true, isVideo, true), [
    SESSION,
    isVideo,
  ] as const);
  said.push({ by: anna, what: offer });
  const answer = await boris.evaluate(offer => side.session.accept(offer), offer);
  // So far Boris might have said no.
  expect(JSON.stringify(said.filter(({ by }) => by === anna).map(({ what }) => what))).not.toMatch(OWN_ADDRESS);
  said.push({ by: boris, what: answer });
  await anna.evaluate(answer => side.session.applyAnswer(answer), answer);
}

const told = <Name extends keyof typeof side.told>(page: Page, name: Name) =>
  expect.poll(() => page.evaluate(name => side.told[name], name));

browserTest('two people hear and see each other, unless one of them wants otherwise', async stage => {
  const line = await connectPages(stage);
  const { anna, boris } = line;
  await call(line, true);
  for (const page of [anna, boris]) {
    await hears(page).toBe(true);
    await sees(page).toBe(true);
    await told(page, 'route').toBe('direct');
  }

  // Each of them has agreed to that.
  expect(JSON.stringify(line.said.map(({ what }) => what))).toMatch(OWN_ADDRESS);

  await anna.evaluate(() => side.session.mute(true));
  await hears(boris).toBe(false);
  await anna.evaluate(() => side.session.setCameraEnabled(false));
  await sees(boris).toBe(false);

  // A microphone that comes later is muted, too.
  await anna.evaluate(() => side.session.recoverMicrophone());
  await hears(boris).toBe(false);
  await anna.evaluate(() => side.session.mute(false));
  await hears(boris).toBe(true);
  await anna.evaluate(() => side.session.setCameraEnabled(true));
  await anna.evaluate(() => side.session.switchCamera());
  await sees(boris).toBe(true);
});

for (const routings of [
  ['relay', 'relay'],
  ['direct-preferred', 'relay'],
] as const) {
  browserTest(`a relayed call tells nobody where the other one is (${routings})`, async stage => {
    const relay = await startTestRelay();
    try {
      const line = await connectPages(stage, routings, relay);
      await call(line);
      for (const page of [line.anna, line.boris]) {
        await hears(page).toBe(true);
        await told(page, 'route').toBe('turn');
        expect(await contactAddresses(page)).toEqual([RELAYED_HOST]);
      }
      for (const { what } of line.said) expect(JSON.stringify(what)).not.toMatch(OWN_ADDRESS);
    } finally {
      relay.close();
    }
  });
}

browserTest('a call outlives a lost network, and one that has changed', async stage => {
  const relay = await startTestRelay();
  try {
    const line = await connectPages(stage, ['relay', 'relay'], relay);
    const { anna, boris } = line;
    await call(line);
    await hears(anna).toBe(true);

    line.isOpen = false;
    relay.stop();
    await told(anna, 'recovering').toBe(true);
    await told(boris, 'recovering').toBe(true);
    // So long nobody finds a way.
    await new Promise(resolve => setTimeout(resolve, 5000));
    line.isOpen = true;
    relay.restart();
    for (const page of [anna, boris]) {
      await told(page, 'recovering').toBe(false);
      await hears(page).toBe(true);
    }

    // The old way is closed for good.
    relay.stop();
    relay.restart();
    await told(anna, 'recovering').toBe(true);
    for (const page of [anna, boris]) {
      await told(page, 'recovering').toBe(false);
      await hears(page).toBe(true);
    }
  } finally {
    relay.close();
  }
});

browserTest('whoever is left alone in a call waits for 35 seconds, and is told', async stage => {
  const line = await connectPages(stage);
  const { anna, boris } = line;
  await call(line);
  await hears(anna).toBe(true);
  await anna.clock.install();
  await boris.close();
  await told(anna, 'recovering').toBe(true);
  await anna.clock.fastForward(35_000);
  await told(anna, 'ended').toBe('Не удалось восстановить соединение. Позвоните ещё раз.');
});

browserTest('a page that may not play yet says so, and is heard at the first touch', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await anna.addInitScript(await bundleModules('calls', `export * from './e2e/call-side';`));
  await anna.addInitScript(() => {
    window.addEventListener('load', () => {
      const { stream } = new AudioContext().createMediaStreamDestination();
      const tell = async () => {
        document.title = (await audio.outputs()).notice ?? 'heard';
      };
      const audio = calls.attachAudio(stream, { captureReady: Promise.resolve(), blocked: () => void tell() });
    });
  });
  await anna.reload();
  await expect.poll(() => anna.title()).toBe('Коснитесь экрана, чтобы слышать собеседника.');
  await anna.mouse.click(10, 10);
  await expect.poll(() => anna.title()).toBe('heard');
});

/** The light one lets every page use a microphone. */
const ASKING = { browser: 'whole' } as const;

browserTest(
  'a microphone that is taken away is missed, and can not be had again',
  async stage => {
    const line = await connectPages(stage);
    const { anna } = line;
    await call(line);
    await anna.context().clearPermissions();
    await told(anna, 'microphone').toBe('interrupted');
    await expect(anna.evaluate(() => side.session.recoverMicrophone())).rejects.toThrow(
      'Разрешите доступ к микрофону в настройках устройства.',
    );
  },
  ASKING,
);

/** Two people with the chat of the other one open. */
async function openChats(stage: Stage): Promise<[anna: Page, boris: Page]> {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  return [anna, boris];
}

browserTest('two who call each other at the same moment talk in one call', async stage => {
  const pages = await openChats(stage);
  await Promise.all(pages.map(page => press(page, 'Позвонить')));
  await Promise.race(pages.map(page => press(page, 'Принять').catch(() => new Promise(() => {}))));
  for (const page of pages) await hears(page).toBe(true);
});

browserTest('a call that is given up while the two connect leaves no microphone on', async stage => {
  const [anna, boris] = await openChats(stage);
  await press(anna, 'Позвонить');
  await press(boris, 'Принять');
  await press(boris, 'Завершить разговор');
  for (const page of [anna, boris]) {
    await page.getByRole('button', { name: 'Завершить разговор' }).waitFor({ state: 'hidden' });
    await devicesOn(page).toBe(0);
  }
});

browserTest('a call goes through the relay of the server where that wants it', async stage => {
  const pages = await openChats(stage);
  for (const page of pages) {
    await page.route('**/api/calls/routing', route =>
      route.fulfill({ json: { version: 1, revision: 2, routing: 'relay' } }),
    );
  }
  const [anna, boris] = pages;
  await press(anna, 'Позвонить');
  await press(boris, 'Принять');
  for (const page of pages) {
    await hears(page).toBe(true);
    expect(await contactAddresses(page)).toEqual([RELAYED_HOST]);
  }
});
