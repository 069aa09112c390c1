// Picks the device's in-memory twins for benches, as the tests do: x.memory.ts, else x.web.ts, else x.ts.
import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

export async function resolve(specifier, context, nextResolve) {
  const found = await nextResolve(specifier, context);
  const base = /^(file:.*\/src\/.*?)(?:\.web|\.memory)?\.tsx?(\?.*)?$/.exec(found.url);
  if (!base || /\.(memory|web)(\.tsx?)?$/.test(specifier)) return found;
  const twin = ['.memory.ts', '.web.ts'].map(ending => base[1] + ending).find(url => existsSync(fileURLToPath(url)));
  return twin ? { ...found, url: twin + (base[2] ?? '') } : found;
}

/** What runs the benches keeps the names of functions, which costs closures more than most of them do. The app doesn't. */
export async function load(url, context, nextLoad) {
  const loaded = await nextLoad(url, context);
  if (!url.includes('/src/') || !loaded.source) return loaded;
  const source = loaded.source.toString();
  return { ...loaded, source: source.replace(/__name=\(target,value\)=>[^;]*;/, '__name=target=>target;') };
}
