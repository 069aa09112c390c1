import { test } from 'vitest';
import { type RunningServer, startServer } from '../../server/start';
import { AndroidPhone, RELEASED_SERVER } from './android-phone';

export type PhoneStage = {
  /** A phone on which the app is started for the first time. */
  open(person: string): Promise<AndroidPhone>;
  server: RunningServer;
};

/**
 * A test with people whose phones run the app's Android bundle. It also fails when an app reports an error that `expected`
 * doesn't match, and tells then what stood on every screen.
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
      if (error instanceof Error) error.message += await screensOf(phones);
      throw error;
    } finally {
      for (const phone of phones.values()) await phone.throwAway();
      await server.close();
    }
  });
}

async function screensOf(phones: ReadonlyMap<string, AndroidPhone>): Promise<string> {
  const screens = [...phones].map(async ([person, phone]) => `\n\n${person} sees:\n${await phone.screen()}`);
  return (await Promise.all(screens)).join('');
}
