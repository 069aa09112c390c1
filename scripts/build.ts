// npm run build: the browser app, and the Android bundle in Hermes bytecode.
import { buildBrowserApp } from './browser-app';
import { exportApp } from './expo-export';
import { runCommand } from './plain-failure';

await runCommand(async () => {
  await buildBrowserApp();
  console.log('Building the Android bundle.');
  await exportApp('android');
  console.log('Built build/web and build/android.');
});
