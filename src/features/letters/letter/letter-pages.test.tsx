/*
 * Runs the pages of both kinds of letter against a server that lives in memory, and checks what
 * people see and what the server is asked. Page picks the view by the letter's mode, serverWith
 * makes the answers and apiOf wraps them as a messenger. The pages hold the very server object a
 * test made, so a test can change an answer after the page is drawn, and the next request gets the
 * new one.
 */
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { openSocial } from '@/chat/letters/social-runtime';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { digestFile } from '@/core/crypto/codecs';
import { saveAttachment } from '@/core/storage/media/attachment-store';
import { saveSocialLetter } from '@/model/letters/letter-store';
import { letter, peer } from '@/model/letters/letters.fixture';
import { buildSocialBundle } from '@/model/letters/social-bundle';
import { socialLetterRef } from '@/model/letters/social-letter';
import type { SocialState } from '@/model/letters/social-state';
import { files } from '@/platform/files.memory';
import { Socialization } from '../hub/socialization';
import { showLetters } from '../shown-letters.fixture';
import { NativeSocialLetter } from './native-social-letter';
import { TogetherMailboxLetter } from './together-mailbox-letter';

// Unmounts what a test has drawn; otherwise the queries on screen would also find the page of the
// test before.
afterEach(cleanup);

/** The only letter, as its mailbox shows it. */
function Page() {
  const [letter] = useSocialRuntime(({ letters }) => letters);
  if (!letter) return null;
  // Any mode other than 'support' gets the page for two.
  const LetterView = letter.mode === 'support' ? NativeSocialLetter : TogetherMailboxLetter;
  return <LetterView letter={letter} name="Anna" onBack={() => {}} />;
}

/**
 * Sessions are the rooms of letters for two that the server reports. Both people are 'here' unless
 * a test says otherwise, and supportOpen is a mock so that its calls can be counted.
 */
function serverWith(sessions: SocialState['sessions'] = []) {
  return {
    watchEvents: () => () => {},
    socialForeground: async () => {},
    socialState: async () => ({ serverTime: Date.now(), intents: [], matches: [], sessions }),
    socialRoomPresence: async () => ({ self: 'here', peer: 'here' }),
    supportSync: async () => [],
    supportOpen: vi.fn(async (ref: object) => ({ ...ref, peer, revoked: false, hidden: false, openedAt: 1234 })),
  };
}

const apiOf = (server: ReturnType<typeof serverWith>) => ({ api: server as unknown as Messenger['api'] }) as Messenger;
const button = (name: string) => screen.findByRole('button', { name });

test('a letter of support opens once its sender can hear of it, and once', async () => {
  const server = serverWith();
  // Only the first request fails; the next one gets the usual answer from serverWith.
  server.supportOpen.mockRejectedValueOnce(new Error('Сервер недоступен.'));
  await showLetters([letter('1', { from: 'peer', text: 'You can do it' })], <Page />, apiOf(server));
  // Waits for the button to be enabled, then clicks twice in a row with no wait between, as a
  // hasty double tap would. The second click must not send a request of its own.
  const press = async () => {
    await waitFor(async () => expect(await button('Open letter')).toHaveProperty('disabled', false));
    const open = await button('Open letter');
    fireEvent.click(open);
    fireEvent.click(open);
  };
  await press();
  await screen.findByText('The server is unavailable.');
  // The failed request must leave the letter closed: its words may show only after the server has
  // answered.
  expect(screen.queryByText('You can do it')).toBeNull();
  await press();
  await screen.findByText('You can do it');
  // Four clicks in two presses make two requests: the one that failed and the one that opened the
  // letter.
  expect(server.supportOpen).toHaveBeenCalledTimes(2);
});

test('nobody is ready for a letter whose media are missing, until they are there', async () => {
  const data = Uint8Array.of(1, 2, 3);
  // The name has 154 characters but 304 bytes in UTF-8, as each Ж takes two. The readable copy
  // made of it later must still end in .txt.
  const made = await buildSocialBundle(
    [{ name: `${'Ж'.repeat(150)}.txt`, mime: 'text/plain', kind: 'file', data }],
    digestFile,
  );
  const { meta: attachment, bytes } = made.attachment;
  const gift = letter('1', { mode: 'together', attachment, bundle: made.bundle });
  const session = { id: gift.id, peer, delivered: true, ownReadyUntil: 0, peerReadyUntil: 0 };
  const server = serverWith();
  const { me, unmount } = await showLetters([gift], <Page />, apiOf(server));
  // The session needs the public key of the account, which is known only once showLetters has made
  // it, so the answer is replaced here.
  server.socialState = async () => ({
    serverTime: Date.now(),
    intents: [],
    matches: [],
    sessions: [{ ...session, owner: me.publicKey }],
  });
  await screen.findByText('This file isn’t on this device.');
  expect(screen.getByTestId('together-ready')).toHaveProperty('disabled', true);

  // The bytes are stored under the same peer and letter id that the page looks for, so trying
  // again finds them without a download.
  await saveAttachment(me, peer, gift.id, attachment, bytes);
  fireEvent.click(await button('Try again'));
  const readable = () => [...files.held.keys()].filter(uri => uri.endsWith('.txt'));
  // Exactly one readable copy may exist while the page is open, and none once it is unmounted.
  await waitFor(() => expect(readable()).toEqual([expect.stringMatching(/rivu-envelope-\d{13}-[0-9a-f]+\/0-/)]));
  await act(async () => unmount());
  await waitFor(() => expect(readable()).toEqual([]));
});

test('who goes back to the list before the server has said that the other one is there calls nobody', async () => {
  const gift = letter('1', { mode: 'together', from: 'peer' });
  const session = { id: gift.id, owner: peer, peer, delivered: true, ownReadyUntil: 0, peerReadyUntil: 0 };
  const server = serverWith([session]);
  const call = vi.fn(async () => {});
  const { unmount } = await showLetters([gift], <Page />, { ...apiOf(server), call });
  const audio = await button('Voice call');
  await waitFor(() => expect(audio).toHaveProperty('disabled', false));
  let answer = () => {};
  // Replaced only after the button is enabled, so that this one question stays unanswered until
  // the test calls answer.
  const asked = vi.spyOn(server, 'socialRoomPresence').mockReturnValue(
    new Promise(resolve => {
      answer = () => resolve({ self: 'here', peer: 'here' });
    }),
  );
  fireEvent.click(audio);
  await waitFor(() => expect(asked).toHaveBeenCalled());
  // The order matters: the page goes away while the question is still open, and only then comes
  // the answer that would otherwise start the call.
  unmount();
  await act(async () => answer());
  expect(call).not.toHaveBeenCalled();
});

test('a letter for two begins at its beginning, wherever the button for it stood', async () => {
  const gift = letter('1', { mode: 'together', from: 'peer', text: 'Will you?' });
  const { me } = await showLetters([gift], <Page />);
  const scroll = () => screen.findByTestId('together-room-scroll');
  (await scroll()).scrollTop = 300;
  await act(() => saveSocialLetter(me, { ...gift, openedAt: 1, recipientOpenedAt: 1 }));
  await screen.findByText('Will you?');
  // The scroll view is looked up anew, since opening the letter puts another element in place of
  // the one that was scrolled to 300.
  expect((await scroll()).scrollTop).toBe(0);
});

test('who calls from a letter again finds the other one there, though they had gone back to the list', async () => {
  const gift = letter('1', { mode: 'together', from: 'peer' });
  await showLetters([gift], <Socialization />);
  // Both calls carry the same reference. The second must show the letter again, although nothing
  // in the request differs from the first.
  const call = () => act(async () => openSocial(peer, socialLetterRef(gift), 'together'));
  await call();
  fireEvent.click(await button('Later'));
  await waitFor(() => expect(screen.queryByTestId('together-letter')).toBeNull());
  await call();
  await screen.findByTestId('together-letter');
});
