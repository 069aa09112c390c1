/*
 * Runs the real SupportMailbox against a fake client that answers from the talks map and records
 * each reply it is given. Tests change talks to play the people who write, and fill failures to
 * make sending fail. Every test starts with Anna's talk open, after a load and a read of its
 * newest page.
 */
import { beforeEach, expect, test } from 'vitest';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { SupportMailbox } from './support-mailbox';

const anna = 'a'.repeat(64);
const boris = 'b'.repeat(64);

type Talk = { seq: number; direction: string; text: string; time: number }[];
let talks: Map<string, Talk>;
let replies: { id: string; text: string; through?: number }[];
/** Anything that goes wrong with the next answers. */
let failures: Error[];
let mailbox: SupportMailbox;

const request = (seq: number, text = `request ${seq}`) => ({ seq, direction: 'in', text, time: seq });

/**
 * Messages are all incoming and replies aren't added to a talk, so sending doesn't lower anybody's
 * pending count.
 */
const client = {
  adminHelp: async () => ({
    items: [...talks].map(([publicKey, talk]) => ({
      publicKey,
      pending: talk.filter(({ direction }) => direction === 'in').length,
      latest: true,
    })),
  }),
  // Pages hold two messages. Of 1, 2, 3 the newest page is [2, 3] with nextBefore 2, and asking
  // before 2 then gives [1] with no nextBefore.
  adminHelpThread: async (user: string, before = 100) => {
    const older = talks.get(user)!.filter(({ seq }) => seq < before);
    const items = older.slice(-2);
    return {
      user,
      items,
      lastIncoming: talks.get(user)!.at(-1)?.seq,
      ...(older.length > 2 && { nextBefore: items[0]!.seq }),
    };
  },
  // The reply is recorded before the failure is thrown, so attempts that fail are counted too.
  adminHelpReply: async (reply: (typeof replies)[number]) => {
    replies.push(reply);
    const failure = failures.shift();
    if (failure) throw failure;
  },
} as unknown as ServerClient;

beforeEach(async () => {
  talks = new Map([
    [anna, [request(1), request(2), request(3)]],
    [boris, [request(4)]],
  ]);
  replies = [];
  failures = [];
  mailbox = new SupportMailbox(client);
  // load selects Anna, the first with pending messages, without waiting for her talk. The read
  // that follows is awaited, so the thread is there when a test begins.
  await mailbox.load();
  await mailbox.readThread();
});

const shown = () => mailbox.current().thread?.items.map(({ seq }) => seq);

test('an answer whose arrival is unsure is sent again as it was', async () => {
  failures = [new TypeError('Network request failed'), new ServerRequestError('busy', 503)];
  mailbox.write(' Hello ');
  // Message 5 comes after writing began, when 3 was the last one read. The poll shows it, yet
  // through stays 3.
  talks.get(anna)!.push(request(5));
  await mailbox.poll();
  await mailbox.send(false);
  // Has no effect while an answer is unconfirmed: Anna stays selected.
  await mailbox.select(boris);
  expect(mailbox.current()).toMatchObject({ selected: anna, text: ' Hello ', failure: 'Network request failed' });
  await mailbox.send(false);
  await mailbox.send(false);
  const { id } = replies[0]!;
  // What came while it was written counts as unread.
  expect(replies).toEqual(Array(3).fill({ recipient: anna, text: 'Hello', id, through: 3 }));
  expect(mailbox.current()).toMatchObject({ text: '', unconfirmed: undefined, sending: false });
});

test('an answer that the server has refused can be changed, and is another one then', async () => {
  failures = [new ServerRequestError('no', 400)];
  mailbox.write('Hello');
  // The first call sets sending before it waits for anything, so the second returns at once and
  // one reply leaves.
  await Promise.all([mailbox.send(true), mailbox.send(true)]);
  expect(mailbox.current()).toMatchObject({ text: 'Hello', unconfirmed: undefined, failure: 'no' });
  await mailbox.send(true);
  expect(replies).toHaveLength(2);
  expect(replies[0]!.id).not.toBe(replies[1]!.id);
});

test('older pages and polls complete the talk, and a poll without news changes nothing of it', async () => {
  expect(shown()).toEqual([2, 3]);
  await mailbox.readOlder();
  expect(shown()).toEqual([1, 2, 3]);
  const { thread, overview } = mailbox.current();
  mailbox.write('Typing');
  await mailbox.poll();
  // Identity is compared, not content: watchers rely on unchanged parts staying the same objects.
  expect(mailbox.current().thread).toBe(thread);
  expect(mailbox.current().overview).toBe(overview);
  talks.get(anna)!.push(request(6));
  await mailbox.poll();
  expect(shown()).toEqual([1, 2, 3, 6]);
  expect(mailbox.current().thread!.items[2]).toBe(thread!.items[2]);

  // Its author takes one back.
  talks.get(anna)!.splice(2, 1);
  // The newest page is now [2, 6]; message 3 lies between its ends and is missing from it, so it
  // goes, while 1 is older than the page and stays.
  await mailbox.poll();
  expect(shown()).toEqual([1, 2, 6]);

  // The app was away for so long that a page isn't enough.
  talks.get(anna)!.push(request(7), request(8), request(9));
  // The newest page [8, 9] doesn't reach back to the 6 held before, so the talk starts anew from
  // it. The older page then adds 6 and 7, and 1 and 2 are no longer held.
  await mailbox.poll();
  await mailbox.readOlder();
  expect(shown()).toEqual([6, 7, 8, 9]);
});

test('what was written to somebody waits while another talk is open', async () => {
  mailbox.write('For Anna');
  // Still under way when Boris is chosen: its answer is for Anna and must not appear in his talk.
  const late = mailbox.readThread();
  await mailbox.select(boris);
  await late;
  expect([mailbox.current().text, mailbox.hasDrafts()]).toEqual(['', true]);
  expect(shown()).toEqual([4]);
  await mailbox.select(anna);
  expect(mailbox.current().text).toBe('For Anna');
  await mailbox.send(false);
  expect(mailbox.hasDrafts()).toBe(false);
});
