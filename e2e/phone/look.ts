// Takes a picture of the Android app:  npx tsx e2e/phone/look.ts [<name> …] <file.png> [--new] [--language de-DE] [--type 1.5]
// Anna, who has Boris as a contact, presses what has these names, one after the other. With --new the app was never used;
// with --type all texts are that much larger, as its owner has set the phone.
import { parseArgs } from 'node:util';
import { packTexts } from '../../scripts/browser-app';
import { PlainFailure, runCommand } from '../../scripts/plain-failure';
import { startServer } from '../../server/start';
import { launchLightBrowser } from '../phone';
import { AndroidPhone, RELEASED_SERVER } from './android-phone';
import { connect, register } from './phone-steps';

await runCommand(async () => {
  const { positionals, values } = parseArgs({
    allowPositionals: true,
    options: { new: { type: 'boolean' }, language: { type: 'string' }, type: { type: 'string' } },
  });
  const file = positionals.pop();
  if (!file)
    throw new PlainFailure('npx tsx e2e/phone/look.ts [<name> …] <file.png> [--new] [--language de-DE] [--type 1.5]');
  await packTexts();
  const server = await startServer({ development: true, asksConsent: true, serverId: RELEASED_SERVER, log: () => {} });
  const [anna, boris] = [new AndroidPhone(server), new AndroidPhone(server)];
  const browser = await launchLightBrowser();
  try {
    if (!values.new) {
      await Promise.all([anna.start(), boris.start()]);
      await Promise.all([register(anna, 'Anna'), register(boris, 'Boris')]);
      await connect(anna, boris);
      await anna.kill();
    }
    if (values.language) anna.language = values.language;
    if (values.type) anna.fontScale = Number(values.type);
    await anna.start();
    for (const name of positionals) await anna.until(name, () => anna.do('press', { name }));
    await anna.photograph(file, browser);
    for (const error of anna.errors) console.error(error);
  } finally {
    await browser.close();
    for (const phone of [anna, boris]) await phone.throwAway();
    await server.close();
  }
});
