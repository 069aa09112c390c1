// Runs before anything is installed, too: nothing from node_modules here.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';

/** Installs packages of Debian and its relatives. False where that isn't allowed, or one of them is missing afterwards. */
export async function installPackages(what, names) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return false;
  console.log(`Installing ${what}.`);
  await apt('update');
  let isWhole = true;
  // One by one: a package that this system doesn't know keeps none of the others away.
  for (const name of names) isWhole = (await apt('install', '--yes', '--no-install-recommends', name)) && isWhole;
  return isWhole;
}

function apt(...args) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  return new Promise(resolve => {
    spawn('apt-get', args, { env, stdio: 'ignore' }).on('close', status => resolve(status === 0));
  });
}
