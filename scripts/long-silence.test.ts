/*
 * Lets a nested Vitest run a throwaway folder whose one test spins forever, and expects the
 * silence reporter to fail that run and name the file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { PROJECT, runPackageProgram } from './run-program';

test('a run in which a test never leaves its loop ends, and names the file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'rivu-loop-'));
  try {
    writeFileSync(join(folder, 'loop.test.mjs'), `test('spins', () => { for (;;); });`);
    // The reporter waits 1.2 times the test timeout, so here it gives up after 6 silent seconds.
    const { ok, output } = await runPackageProgram('vitest/vitest.mjs', [
      'run',
      '--globals',
      '--pool=threads',
      '--testTimeout=5000',
      `--root=${folder}`,
      `--reporter=${PROJECT}/scripts/long-silence.ts`,
    ]);
    expect(ok).toBe(false);
    expect(output).toMatch(/end: loop\.test\.mjs$/m);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
