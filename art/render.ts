// Renders the drawings into assets/:  npm run art [folder]
// art/<folder>/pictures.json names the pictures, each with its drawing, its exact size in pixels and, where a picture
// looks the same with fewer, the number of its colours.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { chromium } from 'playwright-core';
import { provideChromium } from '../scripts/chromium';
import { runCommand } from '../scripts/plain-failure';
import { PROJECT } from '../scripts/run-program';
import { decodePng, encodePng, reduceColours } from './png';

type Picture = { drawing: string; width: number; height: number; colours?: number };

const LIST = 'pictures.json';

await runCommand(async () => {
  const wanted = process.argv[2];
  const art = join(PROJECT, 'art');
  const folders = readdirSync(art, { recursive: true, encoding: 'utf8' })
    .filter(file => file.endsWith(LIST))
    .map(file => file.slice(0, -LIST.length - 1))
    .filter(folder => !wanted || folder === wanted)
    .sort();
  const browser = await chromium.launch({
    executablePath: await provideChromium(),
    // One way to draw for every machine.
    args: ['--allow-file-access-from-files', '--disable-gpu', '--force-color-profile=srgb', '--disable-lcd-text'],
  });
  try {
    const page = await browser.newPage();
    for (const folder of folders) {
      const pictures: Record<string, Picture> = JSON.parse(readFileSync(join(art, folder, LIST), 'utf8'));
      mkdirSync(join(PROJECT, 'assets', folder), { recursive: true });
      for (const [name, { drawing, width, height, colours }] of Object.entries(pictures)) {
        await page.setViewportSize({ width, height });
        // A drawing may be a view of a larger one: `heads.svg#wide`.
        await page.goto(new URL(drawing, pathToFileURL(join(art, folder, LIST))).href);
        const pixels = decodePng(await page.screenshot({ omitBackground: true }));
        const file = encodePng(colours ? reduceColours(pixels, colours) : pixels);
        writeFileSync(join(PROJECT, 'assets', folder, name), file);
        console.log(`assets/${folder}/${name}  ${width} × ${height}, ${(file.length / 1024).toFixed(1)} KB`);
      }
    }
  } finally {
    await browser.close();
  }
});
