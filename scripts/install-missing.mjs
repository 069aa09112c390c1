// Runs before anything is installed: nothing from node_modules here.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

const OLDEST_NODE = [20, 19, 4];
const PROJECT = fileURLToPath(new URL('..', import.meta.url));
const LOCK = join(PROJECT, 'build', 'installing');
const RENEWED_MS = 1000;
const ABANDONED_MS = 15_000;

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
  const npm = process.env.npm_execpath;
  const options = { cwd: PROJECT, stdio: ['ignore', 'ignore', 'pipe'], env: { ...process.env, ...ownHeaders() } };
  const child = npm?.endsWith('.js')
    ? spawn(process.execPath, [npm, 'ci'], options)
    : spawn('npm', ['ci'], { ...options, shell: process.platform === 'win32' });
  for (const signal of ['SIGINT', 'SIGTERM']) {
    process.once(signal, () => {
      child.kill(signal);
      process.exit(1);
    });
  }
  let errors = '';
  child.stderr.setEncoding('utf8').on('data', part => {
    errors += part;
  });
  const status = await new Promise(resolve => {
    child.on('error', error => stop(`npm could not be started: ${error.message}`));
    child.on('close', resolve);
  });
  if (status === null) process.exit(1);
  if (/ENOSPC|no space left/i.test(errors)) stop('The disk is full: free about 1 GB and try again.');
  if (status !== 0) stop(`The packages could not be installed.\n${errors.trim()}`);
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
      if (error.code === 'ENOSPC') stop('The disk is full: free about 1 GB and try again.');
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

/**
 * npm writes its own list into node_modules when it has finished. Packages for other systems are missing there, and it
 * doesn't tell for which Node the packages were built: SQLite loads in that one only.
 */
function allInstalled() {
  try {
    createRequire(import.meta.url)('better-sqlite3/build/Release/better_sqlite3.node');
  } catch {
    return false;
  }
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
