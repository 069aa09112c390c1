import { getDefaultConfig } from 'expo/metro-config.js';

const config = getDefaultConfig(import.meta.dirname);

// The app can't be built with what only tests and the workshop may use.
const root = import.meta.dirname.replace(/[/\\.*+?^${}()|[\]]/g, '\\$&');
config.resolver.blockList = [
  /\.(memory|test)\.tsx?$/,
  new RegExp(`^${root}[/\\\\](server|e2e|bench|art|build|test-results|\\.data)[/\\\\]`),
];

// A module runs when something of it is used for the first time.
config.transformer.getTransformOptions = async () => ({ transform: { inlineRequires: true } });

export default config;
