import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Stage } from './browser-test';
import { BARE_PAGE } from './page-modules';

declare const connections: RTCPeerConnection[];
declare const captured: MediaStream[];

/** Lets a page that is still to be opened tell what its calls bring, and what they take of its microphone and camera. */
export async function watchCalls(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const connections: RTCPeerConnection[] = [];
    class Watched extends RTCPeerConnection {
      constructor(configuration?: RTCConfiguration) {
        super(configuration);
        connections.push(this);
      }
    }
    const captured: MediaStream[] = [];
    const capture = navigator.mediaDevices?.getUserMedia.bind(navigator.mediaDevices);
    if (capture) {
      navigator.mediaDevices.getUserMedia = async wanted => {
        const stream = await capture(wanted);
        captured.push(stream);
        return stream;
      };
    }
    Object.assign(window, { connections, captured, RTCPeerConnection: Watched });
  });
}

/** Phones that may use their microphone and camera. The first person knows the others. */
export async function openPhones<Names extends string[]>(
  { open }: Stage,
  ...names: Names
): Promise<{ [Place in keyof Names]: Page }> {
  const pages: Page[] = [];
  for (const [place, name] of names.entries()) {
    const page = await open(name, { account: true, contacts: place === 0 ? names.slice(1) : [], ...BARE_PAGE });
    await page.context().grantPermissions(['microphone', 'camera']);
    await watchCalls(page);
    await page.goto('/');
    pages.push(page);
  }
  return pages as { [Place in keyof Names]: Page };
}

/** Ends what the page records, as if its owner forbade it the microphone and the camera. */
export async function takeDevicesAway(page: Page): Promise<void> {
  await page.context().clearPermissions();
  // Beside what is granted, even if that is nothing, all else is refused. Otherwise a whole Chromium would ask, and be allowed.
  await page.context().grantPermissions([]);
}

/** Whether sound, or a moving picture, comes from the contact. */
async function receives(page: Page, kind: 'audio' | 'video'): Promise<boolean> {
  return page.evaluate(async kind => {
    const read = async () => {
      let sum = 0;
      for (const entry of (await connections.at(-1)!.getStats()).values()) {
        if (entry.type !== 'inbound-rtp' || entry.kind !== kind) continue;
        sum += kind === 'audio' ? entry.totalAudioEnergy : entry.framesDecoded;
      }
      return sum;
    };
    const before = await read();
    // A busy machine draws few pictures, but nobody waits long to hear that it is silent.
    for (let tries = 0; tries < (kind === 'audio' ? 12 : 50); tries++) {
      await new Promise(resolve => setTimeout(resolve, 100));
      if ((await read()) - before > (kind === 'audio' ? 0.001 : 3)) return true;
    }
    return false;
  }, kind);
}

export const hears = (page: Page) => expect.poll(() => receives(page, 'audio'));
export const sees = (page: Page) => expect.poll(() => receives(page, 'video'));

/** The most that the page's own voice may take, in bit/s. */
export const voiceLimit = (page: Page) =>
  expect.poll(() =>
    page.evaluate(() => {
      const voice = connections
        .at(-1)!
        .getSenders()
        .find(({ track }) => track?.kind === 'audio');
      return voice?.getParameters().encodings[0]?.maxBitrate;
    }),
  );

/** How many microphones and cameras are on. */
export const devicesOn = (page: Page) =>
  expect.poll(() =>
    page.evaluate(
      () => captured.flatMap(stream => stream.getTracks()).filter(({ readyState }) => readyState === 'live').length,
    ),
  );

/** The addresses at which the page knows the contact's device. */
export const contactAddresses = (page: Page): Promise<unknown[]> =>
  page.evaluate(async () => {
    const entries = [...(await connections.at(-1)!.getStats()).values()];
    return [...new Set(entries.filter(({ type }) => type === 'remote-candidate').map(({ address }) => address))];
  });
