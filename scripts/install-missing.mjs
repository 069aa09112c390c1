// Runs before anything is installed: nothing from node_modules here.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { installPackages } from './debian-packages.mjs';

const OLDEST_NODE = [20, 19, 4];
const PROJECT = fileURLToPath(new URL('..', import.meta.url));
const LOCK = join(PROJECT, 'build', 'installing');
const RENEWED_MS = 1000;
const ABANDONED_MS = 15_000;

const DISK_FULL = 'The disk is full: free about 1 GB and try again.';
const NO_COMPILER =
  /find any (Python|Visual Studio)|not found: make|\b(cc|[cg]\+\+): (No such file|(command )?not found)/;
/** What npm complains about, and what helps. */
const FAILURES = [
  [/ENOSPC|no space left/i, DISK_FULL],
  [
    NO_COMPILER,
    'No ready-made SQLite can be downloaded here, so it has to be compiled: install Python, make and a C++ compiler (Debian: apt install python3 make g++) and try again.',
  ],
  [
    /code (EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT)|Exit handler never called/,
    "The packages can't be downloaded: check the connection to the internet and try again.",
  ],
];

const node = process.versions.node.split('.').map(Number);
const difference = OLDEST_NODE.map((part, index) => node[index] - part).find(part => part !== 0) ?? 0;
if (difference < 0) stop(`Rivu needs Node ${OLDEST_NODE.join('.')} or newer. This is Node ${process.versions.node}.`);

if (!allInstalled()) {
  await takeLock();
  const renewal = setInterval(() => utimesSync(LOCK, new Date(), new Date()), RENEWED_MS);
  process.on('exit', () => rmSync(LOCK, { recursive: true, force: true }));
  if (!allInstalled()) await install();
  clearInterval(renewal);
}

async function install() {
  console.log('Installing packages. This takes a minute or two, once.');
  let { status, errors } = await runNpm();
  if (NO_COMPILER.test(errors) && (await installPackages('a compiler, for SQLite', ['python3', 'make', 'g++']))) {
    ({ status, errors } = await runNpm());
  }
  // Where the registry is out of reach, some versions of npm break off and report success.
  if (status === 0 && hasPackages()) return;
  const known = FAILURES.find(([sign]) => sign.test(errors));
  stop(known ? known[1] : `The packages could not be installed.\n${errors.trim()}`);
}

/** Runs npm to its end. It ends with this program, and this one with it when somebody stops it. */
function runNpm() {
  const npm = process.env.npm_execpath;
  const [program, ...script] = npm?.endsWith('.js') ? [process.execPath, npm] : ['npm'];
  return new Promise(resolve => {
    // The tools that build the app are installed wherever it runs.
    const child = spawn(program, [...script, 'ci', '--include=dev'], {
      cwd: PROJECT,
      env: { ...process.env, ...ownHeaders() },
      stdio: ['ignore', 'ignore', 'pipe'],
      shell: !script.length && process.platform === 'win32',
    });
    const signals = ['SIGINT', 'SIGTERM'];
    const end = () => {
      // It would go on for a while after any other signal, and get in the way of the next start.
      child.kill('SIGKILL');
      process.exit(1);
    };
    for (const signal of signals) process.once(signal, end);
    let errors = '';
    child.stderr.setEncoding('utf8').on('data', part => {
      errors += part;
    });
    child.on('error', problem => stop(`npm could not be started: ${problem.message}`));
    child.on('close', status => {
      for (const signal of signals) process.off(signal, end);
      if (status === null) process.exit(1);
      resolve({ status, errors });
    });
  });
}

/**
 * Two that install at once would empty the folder under each other. The lock's time is renewed while npm works: one
 * that a killed start has left behind is free soon.
 */
async function takeLock() {
  for (let isFirst = true; ; isFirst = false) {
    try {
      mkdirSync(dirname(LOCK), { recursive: true });
      mkdirSync(LOCK);
      return;
    } catch (error) {
      if (error.code === 'ENOSPC') stop(DISK_FULL);
      if (error.code !== 'EEXIST') stop(`Can't write to ${PROJECT}: ${error.message}`);
    }
    if (isFirst) console.log('Waiting for another start, which installs the packages.');
    await wait(RENEWED_MS);
    const renewed = statSync(LOCK, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    if (Date.now() - renewed > ABANDONED_MS) rmSync(LOCK, { recursive: true, force: true });
  }
}

/** Where no ready-made SQLite can be downloaded, it is compiled: with the headers that came with Node, as those may be out of reach too. */
function ownHeaders() {
  const folder = dirname(dirname(process.execPath));
  return existsSync(join(folder, 'include/node/node_version.h')) ? { npm_config_nodedir: folder } : {};
}

/** The list doesn't tell for which Node the packages were built: SQLite loads in that one only. */
function allInstalled() {
  try {
    createRequire(import.meta.url)('better-sqlite3/build/Release/better_sqlite3.node');
  } catch {
    return false;
  }
  return hasPackages();
}

/** npm writes its own list into node_modules when it has finished. Packages for other systems are missing there. */
function hasPackages() {
  const wanted = readPackages('package-lock.json');
  const installed = readPackages('node_modules/.package-lock.json');
  return Object.entries(wanted).every(
    ([path, { version, optional }]) =>
      path === '' || (installed[path] ? installed[path].version === version : optional),
  );
}

function readPackages(file) {
  try {
    return JSON.parse(readFileSync(join(PROJECT, file), 'utf8')).packages;
  } catch {
    return {};
  }
}

function stop(reason) {
  console.error(reason);
  process.exit(1);
}
