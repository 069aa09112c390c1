import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { DISK_FULL, PlainFailure } from './plain-failure';

/** Added to the environment; undefined takes a setting away. */
type Environment = Record<string, string | undefined>;

/**
 * Runs a program that a package brings in the project's folder to its end, and gives back all that it printed. It is started by its
 * own file: the shims in .bin differ between systems.
 */
export function runPackageProgram(
  file: string,
  args: string[],
  env: Environment = {},
): Promise<{ ok: boolean; output: string }> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [`${PROJECT}/node_modules/${file}`, ...args], {
      cwd: PROJECT,
      env: { ...process.env, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let output = '';
    const collect = (part: string) => {
      output += part;
    };
    child.stdout.setEncoding('utf8').on('data', collect);
    child.stderr.setEncoding('utf8').on('data', collect);
    child.on('error', reject);
    child.on('close', status => resolve({ ok: status === 0, output }));
  });
}

/** The same for a step that others need: when it fails, so does this, with `complaint` and what the program printed. */
export async function requirePackageProgram(
  complaint: string,
  file: string,
  args: string[],
  env?: Environment,
): Promise<void> {
  const { ok, output } = await runPackageProgram(file, args, env);
  if (/ENOSPC|no space left/i.test(output)) throw new PlainFailure(DISK_FULL);
  if (!ok) throw new PlainFailure(`${complaint}\n${output.trim()}`);
}

export const PROJECT = fileURLToPath(new URL('..', import.meta.url)).replace(/[\\/]$/, '');
