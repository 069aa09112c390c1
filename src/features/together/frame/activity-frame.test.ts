/*
 * Checks which head a scene name leads to, and that the pictures and labels of each look agree.
 */
import { expect, test } from 'vitest';
import { activityFrame } from './activity-frame';
import { challengeScenes, roleScenes } from './looks/activity-look';
import { type ActivityStyle, activityLooks, roleLooks } from './looks/activity-looks';

// “list” first becomes “empty” and “info” becomes “review”; a look without that scene falls back
// to “audience”. “constructor” must do so too, though plain objects inherit a property of that
// name.
test.each<[ActivityStyle, string | undefined, string]>([
  ['workshop', 'list', 'audience'],
  ['cinema', 'info', 'audience'],
  ['route', 'list', 'empty'],
  ['print', 'info', 'review'],
  ['stage', undefined, 'audience'],
  ['stage', 'constructor', 'audience'],
])('%s shows the scene %s with the head of %s', (style, scene, head) => {
  // Identity holds because frames are cached under the resolved name.
  expect(activityFrame(style, scene)).toBe(activityFrame(style, head));
});

test('every scene of every look has its pictures, and a wordmark wherever it says “Rivu”', () => {
  for (const style of Object.keys(activityLooks) as ActivityStyle[]) {
    for (const scene of style in roleLooks ? roleScenes : challengeScenes) {
      const { art, labels, logo } = activityFrame(style, scene);
      expect(art).toEqual({ uri: `activity-reference/${style}-${scene}` });
      // Fails both ways: for a label without a wordmark and for a wordmark without a label.
      expect(labels.some(({ text }) => text === 'rivu')).toBe(!!logo);
    }
  }
});
