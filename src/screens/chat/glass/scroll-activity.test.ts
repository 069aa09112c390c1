/*
 * Feeds distances from the newest end into the scroll activity and checks which states it reports,
 * and that it reports only changes.
 */
import { expect, test } from 'vitest';
import { createChatScrollActivity, type GlassState } from './scroll-activity';

test('the bars give way to a long way back, and stand again when it ends', () => {
  const told: GlassState[] = [];
  const activity = createChatScrollActivity(state => told.push(state));
  activity.scroll(900);
  activity.userScroll(true);
  activity.scroll(1100);
  expect(told).toEqual([]);
  // 300 from the start at 900 passes 240; 1000 is only 100 away, yet `isActive` holds.
  activity.scroll(1200);
  activity.scroll(1000);
  activity.userScroll(false);
  expect(told).toEqual([
    { isActive: true, isBottomHidden: true },
    { isActive: true, isBottomHidden: false },
    { isActive: false, isBottomHidden: false },
  ]);
});
