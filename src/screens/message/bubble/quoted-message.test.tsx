import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { createKeptRecord } from '@/basics/use-part';
import { encodeChallenge } from '@/model/activities/challenge/packet';
import { createChallengePlan } from '@/model/activities/challenge/steps';
import type { ChatMessage } from '@/model/messages/message-records';
import { type QuotedChat, QuotedChatContext, replyReference, useTrueQuote } from './quoted-message';

const [anna, boris] = ['a'.repeat(64), 'b'.repeat(64)] as const;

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
  const chat = createKeptRecord<QuotedChat>({
    messageOf: ({ id }) => (id === message.id ? message : undefined),
    nameOf: () => '',
  });
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QuotedChatContext.Provider value={chat}>{children}</QuotedChatContext.Provider>
  );
  const reply = replyReference(message, anna);
  for (const text of [reply.text, 'I give up'])
    expect(renderHook(() => useTrueQuote({ ...reply, text }), { wrapper }).result.current.text).toBe('Sunset');
});
