/*
 * Tests how what the user sends survives failures: a write that is cut off, a server that refuses
 * or is missing, and a restart of the chat. A test starts a chat against a server of the fixture,
 * whose `refuses` hook can throw in place of accepting. It then compares what the chat shows with
 * what the server has received. The main rule is that nothing is lost and nothing arrives twice.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { outage } from '@/basics/outage';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { createSharedLocation } from '@/model/messages/live-location';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { cutAtEachWrite, newServer, startChat } from '../changes/peer-server.fixture';
import type { Conversation } from '../conversation/conversation';
import { idOf, text } from '../conversation/conversation.fixture';

/**
 * Four base64 characters without padding hold three bytes, which has to agree with `bytes`.
 */
const recording = { mime: 'audio/mp4', duration: 2, bytes: 3, base64: 'AAEC' } as const;

// Restoring the mocks matters for the clock: a `Date.now` fixed by one test would otherwise stay
// fixed in the next.
beforeEach(async () => {
  vi.restoreAllMocks();
  resetDevice();
  await nativeProfile.initialize();
});

const sends: [what: string, send: (chat: Conversation, saved: (id: string) => void) => Promise<void>][] = [
  ['a text', (chat, saved) => chat.sendText('Hello', saved)],
  ['a recording', (chat, saved) => chat.sendVoice(recording, {}, saved)],
];

// Two ways of sending and two kinds of cut make four cases.
test.each(sends.flatMap(([what, send]) => (['killed', 'one failure'] as const).map(kind => ({ what, send, kind }))))(
  '$what leaves once, whichever write is the last ($kind)',
  async ({ send, kind }) => {
    const server = newServer();
    const { chat: before } = await startChat(server);
    await before.sendText('Earlier');
    before.close();

    const saved = vi.fn();
    const work = ({ chat }: { chat: Conversation }) => {
      // The work can run more than once; just the calls of the latest run may count.
      saved.mockClear();
      return send(chat, saved);
    };
    const sent = await cutAtEachWrite(kind, server.friend, work, async ({ chat, shown, received }) => {
      // The first message is 'Earlier', sent before the cuts began; the rest comes from the work.
      const kept = shown.messages.slice(1);
      // Once `saved` has been called, the message must have outlived the cut. Without that call,
      // none or one may be there.
      if (saved.mock.calls.length > 0) expect(kept).toHaveLength(1);
      for (const { id } of kept) await chat.retry(id);
      expect(shown.messages.filter(({ status }) => status !== 'queued')).toEqual([]);
      expect(received()).toHaveLength(kept.length);
      return received().length;
    });
    // The checks above would also pass if nothing were ever kept, so the result must show that a
    // message did arrive.
    expect(sent).toBe(1);
  },
);

test.each(['killed', 'one failure'] as const)(
  'a text of the composer is either there or in the chat, whichever write is the last (%s)',
  async kind => {
    const server = newServer();
    const { identity } = await startChat(server);
    const address = { owner: identity.publicKey, target: `personal:${server.friend.key}` } as const;
    const draft = { ...address, stamp: 'draft-1' };
    await composerDrafts.save(address, { v: 1, text: 'Hello', stamp: draft.stamp });

    const work = ({ chat }: { chat: Conversation }) => {
      // A failure here must not fail the sending.
      const drop = () => composerDrafts.sent(draft).catch(() => {});
      return chat.sendText(
        'Hello',
        drop,
        {},
        {
          draft,
          preserve: (keep, discard) => composerDrafts.preserve(draft, keep, discard),
          accepted: id => composerDrafts.accept(draft, () => chat.stagedText(id)),
        },
      );
    };
    const sent = await cutAtEachWrite(kind, server.friend, work, async ({ chat, shown, received }) => {
      const written = (await composerDrafts.load(address)) ? 1 : 0;
      // Either the draft is left and no message is shown, 1 + 0, or the other way round, 0 + 1. A
      // sum of 0 would be a lost text, and 2 the same text twice.
      expect(written + shown.messages.length).toBe(1);
      for (const { id } of shown.messages) await chat.retry(id);
      expect(received()).toHaveLength(shown.messages.length);
      return received().length;
    });
    expect(sent).toBe(1);
  },
);

// Each row has the status and the shift of the clock, in milliseconds, at which the text leaves by
// itself. Infinity means that it waits for the user.
test.each([
  [503, 2400],
  // The clock was put right.
  [503, -3_600_000],
  [429, 18_000],
  [409, Number.POSITIVE_INFINITY],
  [410, Number.POSITIVE_INFINITY],
])(
  'a text that the server answers with %i lets the others pass, and tries again by itself in time',
  async (status, wait) => {
    const server = newServer();
    const { chat, shown, received } = await startChat(server);
    server.refuses = () => {
      // The hook replaces itself at its first call, so 'one' is refused and the two others pass.
      server.refuses = () => {};
      throw new ServerRequestError('Not now', status);
    };
    const sent = await Promise.allSettled(['one', 'two', 'three'].map(written => chat.sendText(written)));
    expect(sent.map(({ status: end }) => end)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
    const texts = () => received().map(({ data }) => data.text);
    expect(texts()).toEqual(['two', 'three']);
    const { id } = shown.messages[0]!;
    expect(chat.outgoingError(id)).toBe('Not now');

    const start = Date.now();
    const clock = vi.spyOn(Date, 'now');
    // At 0 the text must still wait. Infinity is cut to 1e9, about eleven days, which never equals
    // `wait`: the count then stays at 2, where a shift of 2400 brings it to 3.
    for (const later of [0, Math.min(wait, 1e9)]) {
      clock.mockReturnValue(start + later);
      chat.outbox.flushOutbox();
      await vi.waitFor(() => expect(chat.outgoingSending(id)).toBe(false));
      // `later` stands on both sides so that a failed comparison shows which step it was.
      expect([later, texts().length]).toEqual([later, later === wait ? 3 : 2]);
    }
    // Sends the text in the rows where it still waits; where it has already left, it must not
    // arrive a second time.
    await chat.retry(id);
    expect(texts()).toEqual(['two', 'three', 'one']);
    expect(chat.outgoingError(id)).toBeUndefined();
  },
);

test('that there is still no server is said by the text that waits for it, and not by the chat', async () => {
  const server = newServer();
  const { chat, shown } = await startChat(server);
  server.refuses = () => {
    throw outage(new Error('No server'));
  };
  await chat.sendText('one').catch(() => {});
  const { id } = shown.messages[0]!;
  // Otherwise the flush could pass over the text, which has just failed and has to wait for its
  // turn.
  chat.departures.pauses.clear();
  chat.outbox.flushOutbox();
  // Checked with no wait in between: the flush marks the text as being sent before it returns.
  expect(chat.outgoingSending(id)).toBe(true);
  await vi.waitFor(() => expect(chat.outgoingSending(id)).toBe(false));
  expect(chat.outgoingError(id)).toBe('No server');
  expect(shown.errors).toEqual([]);
});

test('what was written without a server leaves after the next start, in its order', async () => {
  const server = newServer();
  const { chat: before } = await startChat(server);
  // Without a server the sending is rejected, yet the texts stay in the chat for the next start.
  before.server = undefined;
  const texts = ['one', 'two', 'three'];
  const sent = await Promise.allSettled(texts.map(written => before.sendText(written)));
  expect(sent.map(end => end.status === 'rejected' && end.reason.message)).toEqual(
    texts.map(() => 'Сначала подключите VPS. Сообщение осталось на устройстве.'),
  );
  before.close();

  const { chat, received } = await startChat(server);
  chat.outbox.flushOutbox();
  await vi.waitFor(() => expect(received().map(({ data }) => data.text)).toEqual(texts));
});

// Both rows answer with 409; `isTaken` alone decides whether the message counts as sent.
test.each([
  ['what the phone that was lost has sent after its backup does not wait for ever on the next one', true, 'queued'],
  ['what the server refuses for another reason has not left', false, 'pending'],
])('%s', async (_, isTaken, status) => {
  const server = newServer();
  const { chat, shown } = await startChat(server);
  server.refuses = () => {
    throw new ServerRequestError('A conflict', 409, { isTaken });
  };
  await chat.sendText('one').catch(() => {});
  expect(shown.messages).toMatchObject([{ text: 'one', status }]);
});

test('a live location leaves as it was when it was shared', async () => {
  const { chat, received } = await startChat(newServer());
  const now = Date.now();
  const locationInitial = createSharedLocation(
    { latitude: 1, longitude: 1, accuracy: 5, updatedAt: now },
    900_000,
    now,
  );
  // The location has moved on since: latitude 2 and the next sequence number, while
  // `locationInitial` keeps latitude 1. The server must get the latter.
  const location = { ...locationInitial, latitude: 2, sequence: locationInitial.sequence + 1 };
  const message = text(1, { status: 'pending', time: now, location, locationInitial });
  // Puts the message straight into the history, so that `retry` is what sends it first.
  await chat.serial(() => chat.commit([message]));
  await chat.retry(message.id);
  expect(received()).toMatchObject([{ id: message.id, time: now, data: { location: locationInitial } }]);
});

test('a status that has ended before it could leave is deleted instead', async () => {
  const { chat, received } = await startChat(newServer());
  // Created 86,400,000 ms ago and lasting just as long, the status ends at the moment of the test,
  // before `retry` gets to it.
  const createdAt = Date.now() - 86_400_000;
  const statusStory = { id: idOf(2), createdAt, expiresAt: createdAt + 86_400_000 };
  await chat.serial(() => chat.commit([text(1, { status: 'pending', time: createdAt, statusStory })]));
  await chat.retry(idOf(1));
  // The message stays in the list, marked as deleted, and the server hears nothing of it.
  expect(chat.messages).toMatchObject([{ deleted: true }]);
  expect(received()).toEqual([]);
});
