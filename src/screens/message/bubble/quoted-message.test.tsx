/*
 * Checks what `useTrueQuote` makes of a reply, depending on which messages the chat around it
 * still has. `shownQuote` runs the hook under a provider whose lookup searches the given list; an
 * empty list stands for a message that is gone. `replyReference` makes the replies where the test
 * is about real quotes, and handwritten ones cover words or pictures that must not be shown.
 */
import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { createKeptRecord } from '@/basics/use-part';
import { encodeChallenge } from '@/model/activities/challenge/packet';
import { createChallengePlan } from '@/model/activities/challenge/steps';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { createExperiment } from '@/model/activities/experiment/steps';
import type { ChatMessage, ReplyReference } from '@/model/messages/message-records';
import { type QuotedChat, QuotedChatContext, replyReference, useTrueQuote } from './quoted-message';

const [anna, boris] = ['a'.repeat(64), 'b'.repeat(64)] as const;

/** The quote of `reply` in a chat that has these messages. */
function shownQuote(reply: ReplyReference, messages: readonly ChatMessage[]): ReplyReference {
  // An id that isn't in the list gives `undefined`, which sends the hook to the reply's own
  // fields.
  const messageOf: QuotedChat['messageOf'] = ({ id }) => messages.find(message => message.id === id);
  const chat = createKeptRecord<QuotedChat>({ messageOf, nameOf: () => '' });
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QuotedChatContext.Provider value={chat}>{children}</QuotedChatContext.Provider>
  );
  return renderHook(() => useTrueQuote(reply), { wrapper }).result.current;
}
const quoteOf = (...given: Parameters<typeof shownQuote>) => shownQuote(...given).text;

test('neither words nor picture of a deleted message stay in the answers to it', () => {
  const id = '1'.repeat(32);
  const reply: ReplyReference = { id, author: anna, text: 'secret', thumbnail: 'data:,', mediaKind: 'image' };
  const message: ChatMessage = { id, from: 'me', text: '', time: 1, status: 'sent', deleted: true };
  // `toEqual` compares the whole quote: a thumbnail or media kind left over from the reply would
  // fail here.
  const shown = { id, author: anna, text: 'This message was deleted.' };
  expect(shownQuote(reply, [message])).toEqual(shown);
  // With no message to ask, the `deleted` mark of the reply itself decides.
  expect(shownQuote({ ...reply, deleted: true }, [])).toEqual(shown);
});

test('a quote of a challenge says its title, whatever the reply lets it say', () => {
  const people = { owner: anna, participants: [anna, boris] };
  const plan = createChallengePlan({
    ...people,
    groupId: 'e'.repeat(32),
    title: 'Sunset',
    description: 'Show it',
    mode: 'free',
  });
  const photo = { name: 'a.jpg', mime: 'image/jpeg', bytes: 9, parts: 1, digest: anna, kind: 'image' } as const;
  const attachment = { ...photo, caption: encodeChallenge(plan) };
  const message: ChatMessage = { id: '1'.repeat(32), from: 'me', text: 'Фото', time: 1, status: 'sent', attachment };
  const reply = replyReference(message, anna);
  // The first round quotes what `replyReference` wrote, the second puts other words into the
  // reply. Both give the title, because the message is found and speaks for itself.
  for (const text of [reply.text, 'I give up']) expect(quoteOf({ ...reply, text }, [message])).toBe('Sunset');
});

test('a quote of a plan calls it as the app does, also when it is long, or gone', () => {
  const people = [{ publicKey: anna }, { publicKey: boris }];
  const planOf = (tasks: readonly string[]): ChatMessage => {
    const text = encodeExperiment(createExperiment('surprise', 'Birthday', '', tasks, people, anna));
    return { id: '1'.repeat(32), from: 'me', text, time: 1, status: 'sent' };
  };
  const short = planOf(['Cake']);
  // Five tasks of 100 letters each: more than 500 characters before the title and the packing are
  // counted.
  const long = planOf(['a', 'b', 'c', 'd', 'e'].map(letter => letter.repeat(100)));
  const name = /^🌱 Co-conspirators\nBirthday\n/;
  // The short plan is named from the words in the reply alone, the long one with its message at
  // hand.
  expect(quoteOf(replyReference(short, anna), [])).toMatch(name);
  expect(quoteOf(replyReference(long, anna), [long])).toMatch(name);
});
