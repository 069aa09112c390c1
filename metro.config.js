import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { getDefaultConfig } from 'expo/metro-config.js';

const config = getDefaultConfig(import.meta.dirname);

// The app can't be built with what only tests and the workshop may use.
const root = import.meta.dirname.replace(/[/\\.*+?^${}()|[\]]/g, '\\$&');
config.resolver.blockList = [
  /\.(memory|test)\.tsx?$/,
  new RegExp(`^${root}[/\\\\](server|e2e|bench|art|build|test-results|\\.data)[/\\\\]`),
];

// The innermost loops of the ciphers call functions of other modules: looked up each time, they take far longer.
const ciphers = join(import.meta.dirname, 'node_modules/@noble');
const blockList = Object.fromEntries(
  readdirSync(ciphers, { recursive: true, encoding: 'utf8' }).map(file => [join(ciphers, file), true]),
);

// A module runs when something of it is used for the first time.
config.transformer.getTransformOptions = async () => ({ transform: { inlineRequires: { blockList } } });

export default config;
