import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const sources = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(file => /\.tsx?$/.test(file) && !/\.(test|memory)\.tsx?$|^gallery/.test(file))
    .map(file => readFileSync(join(folder, file), 'utf8'));

test('the upper floors hand in everything that lower ones ask for', () => {
  const asked = sources('src').flatMap(source => source.match(/(?<=export function )provide[A-Z]\w*/g) ?? []);
  const app = [readFileSync('index.ts', 'utf8'), ...sources('src/app'), ...sources('src/features')].join('\n');
  const isCalled = (name: string) => new RegExp(`(?<!function )\\b${name}\\(`).test(app);
  expect(asked).toContain('provideProfileServices');
  expect(asked.filter(name => !isCalled(name))).toEqual([]);
});
