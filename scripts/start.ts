// npm start: the app and its server on one port of this machine.
import { join } from 'node:path';
import { BROWSER_APP, buildBrowserApp } from './browser-app';
import { runCommand } from './plain-failure';
import { PROJECT } from './run-program';

await runCommand(async () => {
  await buildBrowserApp();
  const { env } = process;
  env.RIVU_SITE ??= BROWSER_APP;
  env.RIVU_DATA ??= join(PROJECT, '.data');
  env.RIVU_DEVELOPMENT ??= '1';
  env.RIVU_PORT ??= '8080';
  await import('../server/main');
  console.log(`
Open Rivu in a browser. Each address keeps its own data, so two people can talk on one machine:
  http://localhost:${env.RIVU_PORT}
  http://127.0.0.1:${env.RIVU_PORT}
Ctrl-C ends it.`);
});
