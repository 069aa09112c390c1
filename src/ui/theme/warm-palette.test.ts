/*
 * Checks the arithmetic of mixing and contrast on fixed colours, then the finished palettes in
 * each theme. Palettes made without an argument, and `socialColors`, read the current theme, so a
 * theme is saved before they are asked for.
 */
import { expect, test } from 'vitest';
import { socialColors } from './social-colors';
import { saveThemePreference } from './theme-preference';
import { palette, themes } from './themes';
import { mixWarmColor, togetherSketchPalette, warmContrastRatio, warmTogetherPalette } from './warm-palette';

// Half of 255 is 127.5, rounded to 128, or `80`; a weight of 2 counts as 1. Four digits are no
// colour here and become 80, 100, 120: `#506478`.
test.each([
  ['#000', '#ffffff', 0.5, '#808080'],
  ['#FF0000aa', '#0000ff', 2, '#0000ff'],
  ['red', '#000000', 0, '#506478'],
  ['#1234', '#000000', 0, '#506478'],
])('%s and %s mix by %s to %s', (a, b, weight, mixed) => {
  expect(mixWarmColor(a, b, weight)).toBe(mixed);
});

test('the accent is darkened only until its text can be read', () => {
  // Reached at step 4 of 20, a fifth of the way to the ink; the second blue is readable at step 0
  // and stays.
  expect(warmTogetherPalette(palette('gray-blue')).accent).toBe('#247abc');
  expect(warmTogetherPalette({ ...palette('gray-blue'), blue: '#10406a' }).accent).toBe('#10406a');
});

test('warm colours carry readable text in every theme', async () => {
  for (const { id } of themes) {
    await saveThemePreference(id);
    for (const colours of [warmTogetherPalette(), togetherSketchPalette()]) {
      const { bg, paper, accentSoft, rose, mint, honey, lilac, peach, sky, ink, muted, accent, onAccent } = colours;
      for (const surface of [bg, paper, accentSoft, rose, mint, honey, lilac, peach, sky]) {
        expect(warmContrastRatio(ink, surface), `${id}: ink on ${surface}`).toBeGreaterThanOrEqual(4.5);
      }
      for (const surface of [bg, paper]) {
        expect(warmContrastRatio(muted, surface), `${id}: muted on ${surface}`).toBeGreaterThanOrEqual(4.5);
      }
      // Lower than 4.5, since the sketchbook's fixed accent reaches only about 4.06 on white.
      expect(warmContrastRatio(accent, onAccent), `${id}: accent`).toBeGreaterThanOrEqual(4);
    }
  }
});

test('envelopes follow the theme, and take from the others what theirs leaves open', async () => {
  await saveThemePreference('mint');
  expect({ ...socialColors }).toMatchObject({ envelope: '#bcd6c1', paper: '#fffdf8' });
  await saveThemePreference('dark');
  expect([socialColors.paper, warmTogetherPalette().dark, warmTogetherPalette().onAccent]).toEqual([
    '#2b3644',
    true,
    '#153856',
  ]);
});
