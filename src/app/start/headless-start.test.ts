import { build } from 'esbuild';
import { expect, test } from 'vitest';

test('a start without an interface loads no screen', async () => {
  const { metafile } = await build({
    entryPoints: ['index.ts'],
    bundle: true,
    write: false,
    metafile: true,
    packages: 'external',
    jsx: 'automatic',
    loader: { '.wav': 'empty', '.mp3': 'empty', '.png': 'empty' },
    logLevel: 'silent',
  });
  const loaded = new Set(['index.ts']);
  for (const file of loaded) {
    // What is required inside of a function loads when that runs.
    for (const { path, kind, external } of metafile.inputs[file]?.imports ?? []) {
      if (kind === 'import-statement' && !external) loaded.add(path);
    }
  }
  expect([...loaded].filter(file => file.startsWith('src/core/')).length).toBeGreaterThan(0);
  expect([...loaded].filter(file => /^src\/(ui|screens|features)\//.test(file))).toEqual([]);
});
