/*
 * Runs the lock on in-memory versions of app state, secrets, back button and device question, so a
 * test can send the app to the background or refuse the person at will. `turnOn` writes the
 * switch, `openApp` draws a gate that reads it, and `unlock` presses the button. Most checks go by
 * `readable`, the text outside inert parts. The lock is a single state of its module, shared by
 * all windows, so `afterEach` has to bring it back.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { Text, TextInput } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadEntryProtection, setEntryProtection } from '@/android/entry-protection';
import { applyLanguage } from '@/core/i18n/language';
import { appState } from '@/platform/app-state.memory';
import { pressBack } from '@/platform/back-request.memory';
import { person } from '@/platform/device-authentication.memory';
import { secrets } from '@/platform/secrets.memory';
import { EntryProtectionPreference } from '@/screens/shell/entry-protection-card';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { provideCallOverlay, SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { callOverlay } from '../calls/call-overlay';
import { EntryGate } from './entry-gate';
import { LockableWindow } from './lockable-window';

const KEY = 'rivu.entry-protection.v1';

beforeEach(() => {
  applyLanguage('ru');
  provideCallOverlay(callOverlay);
  person.hasScreenLock = true;
  person.answer = async () => true;
});
// Unmounting ends the guarding and sets the lock to `off`. The secrets are emptied before the
// switch is read again, so the next test starts without protection.
afterEach(async () => {
  cleanup();
  act(() => appState.change('active'));
  secrets.entries.clear();
  await loadEntryProtection();
});

/**
 * Goes past `setEntryProtection` and asks nobody; it takes effect when a gate next reads the
 * switch.
 */
const turnOn = () => secrets.set(KEY, 'enabled', 'after-first-unlock');
const leaveAndReturn = () =>
  act(() => {
    appState.change('background');
    appState.change('active');
  });
/** What can be read: locked windows keep their content, hidden. */
const readable = () => {
  const page = document.body.cloneNode(true) as HTMLElement;
  for (const hidden of page.querySelectorAll('[inert]')) hidden.remove();
  return page.textContent;
};
const sees = (text: string) => waitFor(() => expect(readable()).toContain(text));

/**
 * `Invitation` stands outside the gate but inside the window: it can be read before the switch is
 * known and is hidden once the app is locked.
 */
async function openApp(page = <Text>Chats</Text>): Promise<void> {
  render(
    <LockableWindow>
      <Text>Invitation</Text>
      <EntryGate>{page}</EntryGate>
    </LockableWindow>,
  );
  await waitFor(() => expect(readable()).toMatch(/Chats|Открыть/));
}

/** A form that somebody is filling in. */
function Form() {
  const [text, setText] = useState('');
  // A back press that got through the lock would empty the field.
  useBackRequest(true, () => setText(''));
  return <TextInput value={text} onChangeText={setText} />;
}

/**
 * Each locked window has a button of its own; the first will do, as the lock is shared.
 */
const unlock = () => act(async () => screen.getAllByText('Открыть Rivu')[0]!.click());

test('the app locks at the start and after each trip to the background, and opens for its person', async () => {
  await turnOn();
  await openApp();
  expect(readable()).toBe('Защита входаОткрыть Rivu');
  person.answer = async () => false;
  await unlock();
  expect(readable()).toBe('Защита входаОткрыть Rivu');
  person.hasScreenLock = false;
  await unlock();
  expect(readable()).toContain('Сначала настройте код устройства');
  person.hasScreenLock = true;
  // This trip happens while `isAsking` is true, which `guardEntry` passes over; the later one,
  // with the lock open, closes it.
  person.answer = async () => {
    // The system's own question may cover the app.
    leaveAndReturn();
    return true;
  };
  await unlock();
  await sees('Chats');
  leaveAndReturn();
  expect(readable()).toBe('Защита входаОткрыть Rivu');
  // Switching the protection off opens a locked app at once, and from then on a trip to the
  // background changes nothing.
  await act(() => setEntryProtection(false));
  await sees('Chats');
  leaveAndReturn();
  expect(readable()).toBe('InvitationChats');
});

test('whoever unlocks the app finds what they had begun', async () => {
  await turnOn();
  await openApp(<Form />);
  await unlock();
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Anna' } });
  leaveAndReturn();
  act(() => void pressBack());
  expect(screen.queryByRole('textbox')).toBeNull();
  await unlock();
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('Anna');
});

test('the lock stands in every window but that of a call, also in one that opens later', async () => {
  await turnOn();
  const close = vi.fn();
  const windows = (isLater: boolean) => (
    <>
      <SequencedModal onRequestClose={close}>
        <Text>Story</Text>
      </SequencedModal>
      <SequencedModal visible={isLater}>
        <Text>Letter</Text>
      </SequencedModal>
      <SequencedModal callOverlayHost={false}>
        <Text>Call</Text>
      </SequencedModal>
    </>
  );
  // No gate guards yet, so the lock is `off` and both open windows can be read. The gate drawn
  // next locks `Story` too, though it belongs to another tree.
  const others = render(windows(false));
  expect(readable()).toBe('StoryCall');
  await openApp();
  others.rerender(windows(true));
  expect(readable()).not.toMatch(/Story|Letter|Chats|Invitation/);
  expect(readable()).toContain('Call');
  // Escape asks a window to close, and `useCallOverlayRequestClose` drops that while the entry is
  // hidden.
  act(() => void document.body.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape', bubbles: true })));
  expect(close).not.toHaveBeenCalled();
  await unlock();
  await sees('Letter');
});

const drawn: string[] = [];
function Chats({ session }: { session: string }) {
  drawn.push(session);
  return null;
}

test('a new session shows nothing of itself until its own lock has been read', async () => {
  const gate = (session: string) => (
    <EntryGate key={session}>
      <Chats session={session} />
    </EntryGate>
  );
  const view = render(gate('first'));
  await waitFor(() => expect(drawn).toContain('first'));
  await turnOn();
  // During this drawing the lock still says `open` from the first session; the second gate must
  // not take that for its own.
  view.rerender(gate('second'));
  expect(drawn).not.toContain('second');
});

test('a switch that can not be read keeps the app closed until it can', async () => {
  const read = vi.spyOn(secrets, 'get').mockRejectedValueOnce(new Error('Locked'));
  render(
    <LockableWindow>
      <EntryGate>
        <Text>Chats</Text>
      </EntryGate>
    </LockableWindow>,
  );
  await sees('Не удалось проверить защиту входа.');
  read.mockRestore();
  act(() => screen.getByText('Попробовать снова').click());
  await sees('Chats');
});

test('the switch asks the person in both directions, and only where the device has a lock', async () => {
  render(<EntryProtectionPreference />);
  const lock = screen.getByRole<HTMLInputElement>('switch');
  person.hasScreenLock = false;
  act(() => lock.click());
  await sees('Сначала настройте код устройства');
  person.hasScreenLock = true;
  act(() => lock.click());
  await waitFor(() => expect(lock.checked).toBe(true));
  person.answer = async () => false;
  act(() => lock.click());
  // The switch is disabled while the person is asked, so its release marks the end of the refused
  // attempt.
  await waitFor(() => expect(lock.disabled).toBe(false));
  expect([lock.checked, secrets.entries.get(KEY)?.value]).toEqual([true, 'enabled']);
});

test('a reading that a change has overtaken changes nothing', async () => {
  let answer = (_: null) => {};
  const read = vi.spyOn(secrets, 'get').mockReturnValueOnce(new Promise(resolve => (answer = resolve)));
  const loading = loadEntryProtection();
  await setEntryProtection(true);
  // The late `null` would read as off, but the change made meanwhile wins, and the older reading
  // reports it too.
  answer(null);
  expect(await loading).toBe(true);
  read.mockRestore();
});
