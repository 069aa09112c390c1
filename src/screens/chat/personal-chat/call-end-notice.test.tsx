/*
 * Checks the notice of a declined call against the time at which the chat was cleared, with a real
 * hub and dialog behind the provider.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { CALL_DECLINED } from '@/calls/state/call-ends';
import { callLine } from '@/chat/personal/messenger/call-log';
import { addDialog, startedHub } from '@/chat/personal/messenger/messenger.fixture';
import { applyLanguage } from '@/core/i18n/language';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { CallEndNotice } from './call-end-notice';

applyLanguage('ru');
afterEach(cleanup);

// The number is the distance of the clearing from the call, in milliseconds; the last value is how
// many notices are expected.
test.each([
  ['told, also in a chat that was cleared earlier', -1, 1],
  ['not told once the chat is cleared', 1, 0],
])('that a call was declined is %s', async (_, clearedAfter, count) => {
  const hub = await startedHub();
  const call = { phase: 'ended', session: 'c'.repeat(32), voice: true, reason: CALL_DECLINED } as const;
  const { dialog, peer } = addDialog(hub, 'a', { initialized: true, call });
  const line = callLine(dialog, call);
  const clearedAt = line.time + clearedAfter;
  // As in a chat, a call before the clearing has no row. With -1 the row stays and the notice
  // shows; with 1 the list is empty and the notice has to stay away.
  const calls = [line].filter(({ time }) => time > clearedAt);
  render(
    <MessengerProvider value={createMessengerSource({ hub })}>
      <CallEndNotice peer={peer} clearedAt={clearedAt} failuresSince={0} calls={calls} />
    </MessengerProvider>,
  );
  expect(screen.queryAllByText(CALL_DECLINED)).toHaveLength(count);
});
