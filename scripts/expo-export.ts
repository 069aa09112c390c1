import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { PROJECT, requirePackageProgram } from './run-program';

/**
 * Builds the app for one platform into `build/<platform>`, or into `build/<name>` with other `settings`. The folder is
 * exchanged at the end, in one go: a build that was broken off leaves the one before it, and a running server never
 * delivers half a build.
 */
export async function exportApp(
  platform: 'web' | 'android',
  finish?: (folder: string) => void,
  { name = platform, settings = [] }: { name?: string; settings?: string[] } = {},
): Promise<void> {
  const folder = join(PROJECT, 'build', name);
  const fresh = `${folder}.${process.pid}`;
  removeBrokenOff(folder);
  try {
    await requirePackageProgram(
      `The ${platform} build failed.`,
      'expo/bin/cli',
      ['export', '--platform', platform, '--output-dir', fresh, ...settings],
      { CI: '1', EXPO_OFFLINE: '1', EXPO_NO_TELEMETRY: '1' },
    );
    finish?.(fresh);
    if (existsSync(folder)) rmSync(folder, { recursive: true });
    renameSync(fresh, folder);
  } finally {
    rmSync(fresh, { recursive: true, force: true });
  }
}

/** What builds have left behind that were killed: their folders end with the number of a process that is gone. */
function removeBrokenOff(folder: string): void {
  if (!existsSync(dirname(folder))) return;
  for (const name of readdirSync(dirname(folder))) {
    const builder = Number(name.startsWith(`${basename(folder)}.`) && name.slice(basename(folder).length + 1));
    if (builder && !isRunning(builder)) rmSync(join(dirname(folder), name), { recursive: true, force: true });
  }
}

function isRunning(id: number): boolean {
  try {
    process.kill(id, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
