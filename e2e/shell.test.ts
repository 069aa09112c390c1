import { expect } from 'vitest';
import { browserTest } from './browser-test';

browserTest('the shell is shown', async ({ open }) => {
  const anna = await open('Anna');
  await anna.getByText('Rivu', { exact: true }).waitFor();
  expect(await anna.title()).toBe('Rivu');
});

browserTest('the gallery shows its entries in a frame of the chosen width', async ({ open }) => {
  const builder = await open('builder', { path: '/?gallery', width: 900 });
  await builder.frameLocator('iframe').getByText('App icon').waitFor();
  await builder.getByLabel('width').selectOption('320 px');
  expect(await builder.locator('iframe').evaluate(frame => frame.clientWidth)).toBe(320);
});
