import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT } from '../scripts/run-program';

/**
 * Builds a page that runs `index`, with the app's own settings, and gives its folder. `replaced` names modules of the app
 * that have another content there.
 */
export function buildPage(name: string, index: string, replaced: { readonly [module: string]: string } = {}): string {
  const project = join(PROJECT, 'build', name);
  const replacements = Object.entries(replaced).map(([module, content], place) => {
    const file = `replaced-${place}.js`;
    return { module, file, content };
  });
  const files = {
    'package.json': `{ "name": "${name}", "type": "module", "main": "index.js" }`,
    'app.json': `{ "expo": { "name": "${name}", "slug": "${name}", "platforms": ["web"], "web": { "bundler": "metro" } } }`,
    'tsconfig.json': '{ "compilerOptions": { "paths": { "@/*": ["../../src/*"] } } }',
    'metro.config.js': `
      import { getDefaultConfig } from 'expo/metro-config.js';
      import app from '../../metro.config.js';
      const config = getDefaultConfig(import.meta.dirname);
      config.watchFolders = ${JSON.stringify(['node_modules', 'src', 'assets'].map(folder => join(PROJECT, folder)))};
      config.transformer.getTransformOptions = app.transformer.getTransformOptions;
      const replaced = ${JSON.stringify(Object.fromEntries(replacements.map(({ module, file }) => [module, file])))};
      config.resolver.resolveRequest = (context, name, platform) =>
        context.resolveRequest(context, replaced[name] ? import.meta.dirname + '/' + replaced[name] : name, platform);
      export default config;`,
    'index.js': index,
    ...Object.fromEntries(replacements.map(({ file, content }) => [file, content])),
  };
  mkdirSync(project, { recursive: true });
  for (const [file, content] of Object.entries(files)) writeFileSync(join(project, file), content);
  const expo = join(PROJECT, 'node_modules/expo/bin/cli');
  const folder = join(project, 'dist');
  execFileSync(process.execPath, [expo, 'export', '--platform', 'web', '--output-dir', folder], {
    cwd: project,
    env: { ...process.env, CI: '1', EXPO_OFFLINE: '1', EXPO_NO_TELEMETRY: '1' },
    stdio: 'pipe',
  });
  return folder;
}
