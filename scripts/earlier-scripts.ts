import { copyFileSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export const SCRIPTS = '_expo/static/js/web';
/** When each script that is kept was replaced. The server delivers no file whose name begins so. */
const REPLACED = '.replaced-scripts.json';
const KEPT_MS = 30 * 86_400_000;
/** Whoever builds all day has no pages of each build open. */
const MOST_KEPT_BYTES = 2 ** 28;

/**
 * Takes over into the folder of a new build what pages still fetch that were opened before it: much of the app comes only when
 * it is needed, and each build has names of its own for it.
 */
export function keepEarlierScripts(earlier: string, fresh: string): void {
  const from = join(earlier, SCRIPTS);
  if (!existsSync(from)) return;
  const list = join(earlier, REPLACED);
  const known: Record<string, number> = existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : {};
  const replaced = readdirSync(from)
    .filter(name => !existsSync(join(fresh, SCRIPTS, name)))
    .map(name => ({ name, at: known[name] ?? Date.now() }))
    .sort((one, other) => other.at - one.at);
  const kept: Record<string, number> = {};
  let room = MOST_KEPT_BYTES;
  for (const { name, at } of replaced) {
    room -= statSync(join(from, name)).size;
    if (room < 0 || Date.now() - at > KEPT_MS) break;
    copyFileSync(join(from, name), join(fresh, SCRIPTS, name));
    kept[name] = at;
  }
  writeFileSync(join(fresh, REPLACED), JSON.stringify(kept));
}
