import { beforeAll, test } from 'vitest';
import { type RunningServer, startServer } from '../../server/start';
import { pictureFile } from '../browser-test';
import { launchLightBrowser } from '../phone';
import { androidApp, LONGEST_BUILD_MS } from './android-app';
import { AndroidPhone, RELEASED_SERVER } from './android-phone';

export type PhoneStage = {
  /** A phone on which the app is started for the first time. */
  open(person: string): Promise<AndroidPhone>;
  server: RunningServer;
};

beforeAll(androidApp, LONGEST_BUILD_MS);

/**
 * A test with people whose phones run the app's Android bundle. It also fails when an app reports an error that `expected`
 * doesn't match. It tells then what stood on every screen, and leaves a picture of each in `test-results`.
 */
export function phoneTest(
  name: string,
  play: (stage: PhoneStage) => Promise<void>,
  { expected = /$^/ }: { expected?: RegExp } = {},
): void {
  test(name, async () => {
    const server = await startServer({
      development: true,
      asksConsent: true,
      serverId: RELEASED_SERVER,
      log: () => {},
    });
    const phones = new Map<string, AndroidPhone>();
    try {
      await play({
        server,
        async open(person) {
          const phone = new AndroidPhone(server);
          phones.set(person, phone);
          await phone.start();
          return phone;
        },
      });
      const errors = [...phones].flatMap(([person, phone]) => phone.errors.map(error => `${person}: ${error}`));
      const unexpected = errors.filter(error => !expected.test(error));
      if (unexpected.length) throw new Error(`The app reported errors.\n${unexpected.join('\n')}`);
    } catch (error) {
      await takePictures(name, phones);
      if (error instanceof Error) error.message += await screensOf(phones);
      throw error;
    } finally {
      for (const phone of phones.values()) await phone.throwAway();
      await server.close();
    }
  });
}

async function takePictures(test: string, phones: ReadonlyMap<string, AndroidPhone>): Promise<void> {
  const browser = await launchLightBrowser();
  for (const [person, phone] of phones) {
    // The failure itself matters more than a picture that can't be taken.
    if (phone.isOn) await phone.photograph(pictureFile(test, person), browser).catch(() => {});
  }
  await browser.close();
}

async function screensOf(phones: ReadonlyMap<string, AndroidPhone>): Promise<string> {
  const screens = [...phones]
    .filter(([, phone]) => phone.isOn)
    .map(async ([person, phone]) => `\n\n${person} sees:\n${await phone.screen()}`);
  return (await Promise.all(screens)).join('');
}
