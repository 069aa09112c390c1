import { mkdirSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { threadId } from 'node:worker_threads';
import { build } from 'esbuild';
import { buildPhoneApp, PHONE_APP } from '../../scripts/browser-app';
import { PROJECT } from '../../scripts/run-program';

/** What a phone's thread reads of Node's globals is handed to it: the app must not find them. */
const NODE_GLOBALS = `process Buffer URL URLSearchParams setTimeout clearTimeout setInterval clearInterval setImmediate
  clearImmediate performance queueMicrotask WebAssembly TextDecoder AbortController AbortSignal Event EventTarget crypto`
  .split(/\s+/)
  .join();

/** For whoever waits for the app before the tests: the time of a test isn't meant for a build. */
export const LONGEST_BUILD_MS = 600_000;

export type AndroidApp = { bundle: string; packaged: string; system: string };

let built: Promise<AndroidApp> | undefined;

/** The app's Android bundle as it is packed, in plain JavaScript, and what stands for the phone below it. */
export function androidApp(): Promise<AndroidApp> {
  built ??= buildApp();
  return built;
}

async function buildApp(): Promise<AndroidApp> {
  const [system] = await Promise.all([buildSystem(), buildPhoneApp()]);
  const scripts = join(PHONE_APP, '_expo/static/js/android');
  const script = readdirSync(scripts).find(name => name.endsWith('.js'))!;
  return { bundle: join(scripts, script), packaged: PHONE_APP, system };
}

async function buildSystem(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [join(PROJECT, 'e2e/phone/system/main.ts')],
    tsconfig: join(PROJECT, 'tsconfig.json'),
    platform: 'node',
    format: 'cjs',
    bundle: true,
    write: false,
    external: ['bindings'],
    logLevel: 'error',
  });
  const file = join(PROJECT, 'build/phone-system.cjs');
  // The package for pictures makes its buffers by a global of its own.
  const buffers =
    'function JIMPBUffer(from) { return typeof from === "number" ? Buffer.alloc(from) : Buffer.from(from); }';
  const script = `${buffers}\n${outputFiles[0]!.text}`;
  mkdirSync(dirname(file), { recursive: true });
  // Other tests may be reading the one that is there.
  const own = `${file}.${process.pid}-${threadId}`;
  writeFileSync(own, `((${NODE_GLOBALS}) => {\n${script}\n})(${NODE_GLOBALS});`);
  renameSync(own, file);
  return file;
}
