/*
 * Renders the runtime behind the entry gate on an in-memory platform and shares a text into it
 * twice: before the first unlocking, and while the app is in the background. Each time the sheet
 * with the text may come only after the button of the gate was pressed.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { loadEntryProtection } from '@/android/entry-protection';
import { startedHub } from '@/chat/personal/messenger/messenger.fixture';
import { applyLanguage } from '@/core/i18n/language';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { appState } from '@/platform/app-state.memory';
import { person as owner } from '@/platform/device-authentication.memory';
import { secrets } from '@/platform/secrets.memory';
import { incomingShares } from '@/platform/shared-content.memory';
import { InsetsProvider } from '@/platform/window-frame';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { EntryGate } from '../entry-lock/entry-gate';
import { LockableWindow } from '../entry-lock/lockable-window';
import { SendingRuntime } from './sending-runtime';

afterEach(async () => {
  cleanup();
  // Emptied before the protection is loaded again, so that loading doesn't meet the setting of the
  // test that has just run.
  secrets.entries.clear();
  await loadEntryProtection();
});

const frame = { x: 0, y: 0, width: 412, height: 915 };
const metrics = { frame, insets: { top: 0, right: 0, bottom: 0, left: 0 } };

test('what is shared into a locked app waits until it is opened', async () => {
  applyLanguage('ru');
  await storeContacts(await openProfile(), [person('a', { name: 'Anna' })]);
  await secrets.set('rivu.entry-protection.v1', 'enabled', 'after-first-unlock');
  owner.hasScreenLock = true;
  owner.answer = async () => true;
  const source = createMessengerSource({ hub: await startedHub() });
  render(
    <InsetsProvider initialMetrics={metrics}>
      <MessengerProvider value={source}>
        <LockableWindow>
          <EntryGate>
            <SendingRuntime />
          </EntryGate>
        </LockableWindow>
      </MessengerProvider>
    </InsetsProvider>,
  );
  const unlock = async () => act(async () => (await screen.findByText('Открыть Rivu')).click());
  // The id has to pass `isIdentifier` with 32 when the stored list is read back, or the whole list
  // counts as unreadable: '1' becomes 32 ones.
  const share = (id: string, text: string) =>
    act(async () => incomingShares.share({ id: id.repeat(32), texts: [text], files: [] }));
  await share('1', 'The first');
  await unlock();
  await screen.findByText('The first');
  await act(async () => screen.getByText('Отмена').click());
  await waitFor(() => expect(screen.queryByText('The first')).toBeNull());

  act(() => appState.change('background'));
  await share('2', 'The second');
  act(() => appState.change('active'));
  // Looked for at once, without waiting: coming back to the foreground must not be enough to show
  // the sheet. That it comes after `unlock` proves that the text was kept meanwhile.
  expect(screen.queryByText('The second')).toBeNull();
  await unlock();
  await screen.findByText('The second');
});
