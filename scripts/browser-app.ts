import { createHash } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import { LASTING_NAME } from '@/platform/service-worker/kept-app';
import { keepEarlierScripts, SCRIPTS } from './earlier-scripts';
import { exportApp } from './expo-export';
import { oneAtATime } from './one-at-a-time';
import { PROJECT, requirePackageProgram } from './run-program';

const SOURCES = [
  'src',
  'assets',
  'public',
  'index.ts',
  'app.json',
  'metro.config.js',
  'tsconfig.json',
  'package-lock.json',
  'scripts/browser-app.ts',
];
const NOT_IN_THE_APP = /\.(test|memory)\.tsx?$|\.md$/;

export const BROWSER_APP = join(PROJECT, 'build/web');
const DIGEST_FILE = 'sources.sha256';

/** Packs the translations. Everything that reads the sources wants them first. */
export async function packTexts(): Promise<void> {
  await requirePackageProgram('The translations could not be packed.', 'tsx/dist/cli.mjs', ['scripts/texts/build.ts']);
}

/** Builds the browser app into `BROWSER_APP`, unless the one there was made from the same sources. */
export async function buildBrowserApp(): Promise<void> {
  await packTexts();
  await buildAfterChanges(BROWSER_APP, async finish => {
    console.log('Building the browser app.');
    await exportApp('web', folder => {
      addBesidePages(folder);
      compileFirstScriptsAhead(folder);
      nameFilesInPage(folder);
      keepEarlierScripts(BROWSER_APP, folder);
      finish(folder);
    });
  });
}

/** The Android bundle as it is packed, but in plain JavaScript that Node can run. */
export const PHONE_APP = join(PROJECT, 'build/phone');

/** Builds it into `PHONE_APP`, unless the one there was made from the same sources. The translations must be packed. */
export async function buildPhoneApp(): Promise<void> {
  await buildAfterChanges(PHONE_APP, finish =>
    exportApp('android', finish, { name: 'phone', settings: ['--no-bytecode', '--no-minify'] }),
  );
}

/**
 * `build` calls `finish` with the folder of the new build, which is then known as one of these sources. Tests that start side by
 * side want the same build: one makes it, and the others wait.
 */
async function buildAfterChanges(
  built: string,
  build: (finish: (folder: string) => void) => Promise<void>,
): Promise<void> {
  const digest = sourcesDigest();
  const known = join(built, DIGEST_FILE);
  const isBuilt = () => existsSync(known) && readFileSync(known, 'utf8') === digest;
  if (isBuilt()) return;
  await oneAtATime(`${built}.lock`, async () => {
    if (!isBuilt()) await build(folder => writeFileSync(join(folder, DIGEST_FILE), digest));
  });
}

/** Files that the browser fetches by name, and the app's names for them. */
const FETCHED_BY_NAME = {
  'icon.png': 'assets/app-icon/icon.png',
  'text-recognition/worker.js': 'node_modules/tesseract.js/dist/worker.min.js',
  'text-recognition/engine.js': 'node_modules/tesseract.js-core/tesseract-core-simd-lstm.wasm.js',
  'text-recognition/rus.traineddata.gz': 'assets/text-recognition/rus.traineddata.gz',
  'text-recognition/eng.traineddata.gz': 'assets/text-recognition/eng.traineddata.gz',
  'text-recognition/LICENSE.txt': 'assets/text-recognition/LICENSE',
};

/** What the app is called where it isn't `Rivu`. */
const OTHER_NAME = 'Vodudi';

/** What stands beside the app's pages: its service worker, what is fetched by name, and a manifest for its other name. */
function addBesidePages(folder: string): void {
  buildSync({
    entryPoints: [join(PROJECT, 'src/platform/service-worker/worker.ts')],
    tsconfig: join(PROJECT, 'tsconfig.json'),
    outfile: join(folder, 'service-worker.js'),
    bundle: true,
    minify: true,
  });
  mkdirSync(join(folder, 'text-recognition'));
  for (const [name, source] of Object.entries(FETCHED_BY_NAME)) copyFileSync(join(PROJECT, source), join(folder, name));
  const manifest = readFileSync(join(folder, 'Rivu.webmanifest'), 'utf8');
  writeFileSync(join(folder, `${OTHER_NAME}.webmanifest`), manifest.replace('"Rivu"', `"${OTHER_NAME}"`));
}

/** The browser compiles as many scripts at once. */
const FIRST_SCRIPTS = 3;

/**
 * Nearly all modules of the first page's scripts run at once, though not all that is in them. So these are cut into equal
 * parts, which Chromium compiles side by side while they load, and the function of each module stands in parentheses: by
 * these it knows what to compile right away, and not only when it is called.
 */
function compileFirstScriptsAhead(folder: string): void {
  const page = join(folder, 'index.html');
  const html = readFileSync(page, 'utf8');
  const [scripts] = /(?:<script src="[^"]*" defer><\/script>)+/.exec(html)!;
  const paths = Array.from(scripts.matchAll(/src="([^"]*)"/g), ([, path]) => path!);
  // Modules begin on lines of their own.
  const modules = paths
    .map(path => readFileSync(join(folder, path), 'utf8'))
    .join('\n')
    .split(/^(?=__d\()/m);
  const script = modules.map(module => module.replace(/^__d\((function[\s\S]*\}),(?=\d+,)/, '__d(($1),')).join('');
  const tags: string[] = [];
  for (let at = 0; at < script.length; ) {
    const wanted = at + Math.ceil(script.length / FIRST_SCRIPTS);
    const next = script.indexOf('\n__d(', wanted);
    const end = next < 0 ? script.length : next + 1;
    const content = script.slice(at, end);
    // Browsers keep a script for as long as its name stays.
    const digest = createHash('md5').update(content).digest('hex');
    const part = paths.at(-1)!.replace(/index-\w+/, `index${tags.length + 1}-${digest}`);
    writeFileSync(join(folder, part), content);
    tags.push(`<script src="${part}" defer></script>`);
    at = end;
  }
  for (const path of paths) rmSync(join(folder, path));
  writeFileSync(page, html.replace(scripts, tags.join('')));
}

/**
 * `public/ahead.js` needs the name that the script of the whole app has in this build, and `service-worker/kept-app` a list of
 * all files whose names last.
 */
function nameFilesInPage(folder: string): void {
  const wholeApp = readdirSync(join(folder, SCRIPTS)).find(name => /^whole-app-\w+\.js$/.test(name))!;
  const ahead = nameByContent(folder, 'ahead.js');
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map(file => `/${file.replaceAll('\\', '/')}`)
    .filter(file => LASTING_NAME.test(file));
  writeFileSync(join(folder, 'files.json'), JSON.stringify(files));
  const list = nameByContent(folder, 'files.json');
  const tag = `<script src="${ahead}" data-whole-app="/${SCRIPTS}/${wholeApp}" data-files="${list}" async></script>`;
  const page = join(folder, 'index.html');
  writeFileSync(page, readFileSync(page, 'utf8').replace('</head>', `${tag}</head>`));
}

/** Gives the path under which the page finds the file from then on. */
function nameByContent(folder: string, file: string): string {
  const digest = createHash('md5')
    .update(readFileSync(join(folder, file)))
    .digest('hex');
  const name = file.replace('.', `-${digest}.`);
  renameSync(join(folder, file), join(folder, name));
  return `/${name}`;
}

function sourcesDigest(): string {
  const hash = createHash('sha256');
  const add = (path: string) => {
    const full = join(PROJECT, path);
    if (!existsSync(full) || NOT_IN_THE_APP.test(path)) return;
    if (statSync(full).isDirectory()) {
      for (const name of readdirSync(full).sort()) add(`${path}/${name}`);
    } else {
      const content = readFileSync(full);
      hash.update(`${path}\n${content.length}\n`).update(content);
    }
  };
  for (const path of SOURCES) add(path);
  const settings = Object.entries(process.env).filter(([name]) => name.startsWith('EXPO_PUBLIC_'));
  return hash.update(JSON.stringify(settings.sort())).digest('hex');
}
