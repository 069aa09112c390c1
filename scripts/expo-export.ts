import { existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT, requirePackageProgram } from './run-program';

/**
 * Builds the app for one platform into `build/<platform>`. The folder is exchanged at the end, in one go: a build that
 * was broken off leaves the one before it, and a running server never delivers half a build.
 */
export async function exportApp(platform: 'web' | 'android', finish?: (folder: string) => void): Promise<void> {
  const folder = join(PROJECT, 'build', platform);
  const fresh = `${folder}.${process.pid}`;
  try {
    await requirePackageProgram(
      `The ${platform} build failed.`,
      'expo/bin/cli',
      ['export', '--platform', platform, '--output-dir', fresh],
      { CI: '1', EXPO_OFFLINE: '1', EXPO_NO_TELEMETRY: '1' },
    );
    finish?.(fresh);
    if (existsSync(folder)) rmSync(folder, { recursive: true });
    renameSync(fresh, folder);
  } finally {
    rmSync(fresh, { recursive: true, force: true });
  }
}
