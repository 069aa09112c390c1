/*
 * Tests how the viewer chooses the next status and what it does with unsent words. The page is
 * replaced by plain texts whose clicks call the viewer's callbacks, so no file, timer or gesture
 * takes part while the viewer itself is the real one.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { Text } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { keyOf } from '@/basics/numbered-ids.fixture';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { Toast } from '@/chat/personal/messenger/toast';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { network } from '@/platform/network-state.memory';
import { NativeStoryViewer } from './story-viewer';

vi.mock(import('./story-page'), () => ({
  StoryPage: ({ entries, index, unsent, onFailure, onWish, onRetry }) => (
    <>
      <Text>{`on screen: ${entries[index]!.id}`}</Text>
      <Text onPress={() => unsent.set(entries[index]!.id, 'Lovely! ')}>write</Text>
      <Text onPress={onFailure}>fail</Text>
      <Text onPress={() => onWish('advance')}>advance</Text>
      <Text onPress={() => onWish('next')}>next</Text>
      <Text onPress={onRetry}>retry</Text>
    </>
  ),
}));

afterEach(cleanup);

const [owner, anna] = [keyOf(1), keyOf(2)];
/**
 * Leaving the viewer with unsent words calls toast and emit, so both must exist here.
 */
const hub = { publicKey: owner, blocked: new Set(), dialogs: new Map(), toast: new Toast(), emit() {} };

function showThree() {
  const entries = ['A', 'B', 'C'].map(id => ({ id, peer: anna, name: 'Anna', story: {}, attachment: {} }));
  render(
    <NativeStoryViewer
      hub={hub as unknown as Messenger}
      author={anna}
      entries={entries as unknown as ServerStoryEntry[]}
      isLoading={false}
      error=""
      onRetry={() => {}}
      onAdd={() => {}}
      onClose={() => {}}
    />,
  );
  return screen.findByText('on screen: A');
}

test('what could not be loaded is passed over until it is tried again, or there is a network again', async () => {
  await showThree();
  // Clicks the names in turn and returns the last letter on screen, which is the id of the status.
  const press = (...names: string[]) => {
    for (const name of names) fireEvent.click(screen.getByText(name));
    return screen.getByText(/^on screen/).textContent!.at(-1);
  };
  expect(press('fail', 'advance')).toBe('B');
  expect(press('fail', 'advance')).toBe('C');
  // All three have failed by now, so there is nowhere to go and C stays.
  expect(press('fail', 'advance')).toBe('C');
  // Retrying clears the failure of C. A plain next goes to A although it failed, and clears it as
  // well. The advance from A then passes over B, the only one still failed, and reaches C.
  expect([press('retry'), press('next'), press('advance')].join('')).toBe('CAC');
  for (const connected of [false, true]) network.change({ connected, type: 'wifi' });
  // The returned network has cleared B too: without that, the advance from A would lead to C
  // again.
  expect([press('advance'), press('advance')].join('')).toBe('AB');
});

test('what was written about a status and not sent waits in the message field of the chat', async () => {
  await showThree();
  fireEvent.click(screen.getByText('write'));
  // Unmounting is what hands the words over; the space at their end is trimmed.
  cleanup();
  expect(composerDrafts.takeWords({ owner, target: `personal:${anna}` })).toEqual(['Lovely!']);
});
