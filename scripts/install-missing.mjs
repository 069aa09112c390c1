// Runs before anything is installed: nothing from node_modules here.
import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

const OLDEST_NODE = [20, 19, 4];

const node = process.versions.node.split('.').map(Number);
const difference = OLDEST_NODE.map((part, index) => node[index] - part).find(part => part !== 0) ?? 0;
if (difference < 0) stop(`Rivu needs Node ${OLDEST_NODE.join('.')} or newer. This is Node ${process.versions.node}.`);

if (!allInstalled()) {
  console.log('Installing packages. This takes a minute or two, once.');
  const npm = process.env.npm_execpath;
  const options = { stdio: ['ignore', 'ignore', 'pipe'], encoding: 'utf8', maxBuffer: Number.POSITIVE_INFINITY };
  const result = npm?.endsWith('.js')
    ? spawnSync(process.execPath, [npm, 'ci'], options)
    : spawnSync('npm', ['ci'], { ...options, shell: process.platform === 'win32' });
  if (result.signal) process.exit(1);
  if (result.error) stop(`npm could not be started: ${result.error.message}`);
  if (/ENOSPC|no space left/i.test(result.stderr)) stop('The disk is full: free about 1 GB and try again.');
  if (result.status !== 0) stop(`The packages could not be installed.\n${result.stderr.trim()}`);
}

/** npm writes its own list into node_modules when it has finished. Packages for other systems are missing there. */
function allInstalled() {
  const wanted = readPackages('package-lock.json');
  const installed = readPackages('node_modules/.package-lock.json');
  return Object.entries(wanted).every(
    ([path, { version, optional }]) =>
      path === '' || (installed[path] ? installed[path].version === version : optional),
  );
}

function readPackages(file) {
  try {
    return JSON.parse(readFileSync(new URL(`../${file}`, import.meta.url), 'utf8')).packages;
  } catch {
    return {};
  }
}

function stop(reason) {
  console.error(reason);
  process.exit(1);
}
