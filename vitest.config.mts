import { defineConfig } from 'vitest/config';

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

export default defineConfig({
  resolve: { tsconfigPaths: true },
  test: {
    // They start faster than processes.
    pool: 'threads',
    projects: [
      {
        extends: true,
        resolve: { extensions: deviceInMemory },
        test: {
          name: 'logic',
          environment: 'node',
          include: ['src/**/*.test.ts', 'server/**/*.test.ts', 'scripts/**/*.test.ts', 'art/**/*.test.ts'],
          testTimeout: 20_000,
        },
      },
      {
        extends: true,
        define: { __DEV__: 'true' },
        resolve: {
          extensions: deviceInMemory,
          mainFields: ['module', 'main'],
          alias: [{ find: /^react-native$/, replacement: 'react-native-web/dist/cjs/index.js' }],
        },
        test: {
          name: 'interface',
          environment: 'happy-dom',
          include: ['src/**/*.test.tsx'],
          server: { deps: { inline: [/react-native-svg/, /@legendapp/, /react-native-safe-area-context/, /^expo/] } },
          testTimeout: 20_000,
        },
      },
      {
        extends: true,
        // What a test does beside its pages, it does as the tests of `src` do.
        resolve: { extensions: deviceInMemory },
        test: {
          name: 'browser',
          environment: 'node',
          include: ['e2e/**/*.test.ts'],
          globalSetup: ['./e2e/build-app.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
