// npm run bench [area]: runs bench/<area>.bench.ts, or all of them, and prints how much faster each candidate is.
import { readdirSync } from 'node:fs';
import { register } from 'node:module';
import { packTexts } from '../scripts/browser-app';
import { provideChromium } from '../scripts/chromium';
import { PlainFailure, runCommand } from '../scripts/plain-failure';
import { outcomes } from './compare';

await runCommand(async () => {
  register('./device-in-memory.mjs', import.meta.url);
  const ending = '.bench.ts';
  const areas = readdirSync(new URL('.', import.meta.url))
    .filter(file => file.endsWith(ending))
    .map(file => file.slice(0, -ending.length));
  const wanted = process.argv[2];
  if (wanted && !areas.includes(wanted)) throw new PlainFailure(`No such bench. There are: ${areas.join(', ')}`);

  // Some measure what a page costs.
  await Promise.all([packTexts(), provideChromium()]);
  for (const area of wanted ? [wanted] : areas) {
    outcomes.length = 0;
    await import(`./${area}${ending}`);
    console.log(`\n${area}`);
    console.table(
      Object.fromEntries(
        outcomes.map(({ name, baseline, candidate, ratio, wanted }) => [
          name,
          {
            baseline: milliseconds(baseline),
            candidate: milliseconds(candidate),
            'times as fast': Number(ratio.toFixed(2)),
            wanted: Number(wanted.toFixed(2)),
            '': ratio >= wanted ? 'ok' : 'TOO SLOW',
          },
        ]),
      ),
    );
    if (outcomes.some(({ ratio, wanted }) => ratio < wanted)) process.exitCode = 1;
  }
});

function milliseconds(value: number): string {
  return value >= 1 ? `${value.toFixed(1)} ms` : `${(value * 1000).toPrecision(3)} µs`;
}
