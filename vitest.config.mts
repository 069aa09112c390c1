import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { defineConfig } from 'vitest/config';
import { PATIENCE_MS } from './scripts/patience.mjs';

// Modules that stand for the device have three files: x.ts (Android), x.web.ts (browser), x.memory.ts (tests).
const deviceInMemory = [
  '.memory.tsx',
  '.memory.ts',
  '.web.tsx',
  '.web.ts',
  '.tsx',
  '.ts',
  '.mjs',
  '.web.js',
  '.js',
  '.json',
];

// Where nobody looks, a machine that stood still for a while mustn't hold up a whole day's work. What hung would hang again.
const retry = process.env.CI ? { count: 2, condition: /^(?!Test timed out)/ } : 0;

const packsTexts = ['./scripts/texts/before-tests.ts'];

export default defineConfig({
  resolve: {
    tsconfigPaths: true,
    alias: [{ find: '@noble/curves/ed25519.js', replacement: join(import.meta.dirname, 'scripts/native-curves.ts') }],
  },
  test: {
    // They start faster than processes.
    pool: 'threads',
    setupFiles: ['./scripts/wait-patiently.ts'],
    expect: { poll: { timeout: PATIENCE_MS } },
    // Beside other work a long one may take minutes. `scripts/long-silence.ts` ends what doesn't hear of this.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    projects: [
      {
        extends: true,
        resolve: { extensions: deviceInMemory },
        test: {
          name: 'logic',
          retry,
          environment: 'node',
          globalSetup: packsTexts,
          include: ['src/**/*.test.ts', 'server/**/*.test.ts', 'scripts/**/*.test.ts', 'art/**/*.test.ts'],
        },
      },
      {
        extends: true,
        define: { __DEV__: 'true' },
        resolve: {
          extensions: deviceInMemory,
          mainFields: ['module', 'main'],
          alias: [
            { find: /^react-native(-web)?$/, replacement: 'react-native-web/dist/cjs/index.js' },
            { find: /^react-native-web\/dist\/modules\//, replacement: 'react-native-web/dist/cjs/modules/' },
          ],
        },
        test: {
          name: 'interface',
          retry,
          environment: 'happy-dom',
          globalSetup: packsTexts,
          include: ['src/**/*.test.tsx'],
          server: { deps: { inline: [/react-native-svg/, /@legendapp/, /react-native-safe-area-context/, /^expo/] } },
        },
      },
      {
        extends: true,
        // What a test does beside its pages, it does as the tests of `src` do.
        resolve: { extensions: deviceInMemory },
        test: {
          name: 'browser',
          retry,
          environment: 'node',
          include: ['e2e/**/*.test.ts'],
          globalSetup: ['./e2e/build-app.ts'],
          // They mostly wait: for what crosses the network, for what is filmed or played.
          maxWorkers: availableParallelism(),
        },
      },
    ],
  },
});
