/*
 * Plays whole conversations between phones from the fixture and checks what ends up stored in
 * their chats. Cards go out through createCardSending and sendComparison, answers through
 * sendPhotoReply, and the outcome is read from a thread index built anew from the messages.
 * Sending resolves once a message is stored on the sender's own phone, so whatever another phone
 * should see has to be waited for.
 */
import { expect, test, vi } from 'vitest';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { type GroupPhone, groupOfPhones, startFriends } from '@/chat/groups/phones.fixture';
import { digestFile } from '@/core/crypto/codecs';
import type { Attachment } from '@/core/formats/attachment';
import { entryRef } from '@/model/activities/packet-text';
import { photoPointActionQuote } from '@/model/activities/photo-point/texts';
import { buildPhotoPointIndex } from '@/model/activities/photo-point/threads';
import type { PreparedPhoto } from '../photo/prepared-photo';
import { createCardSending, sendComparison } from './send-card';
import { type PhotoPointReply, sendPhotoReply } from './send-reply';

/**
 * The seed fills the bytes and so decides the digest. Two calls with the same seed give equal
 * photos, which a repeated sending needs: it compares the digest with that of the stored message.
 */
async function photoOf(seed: number): Promise<PreparedPhoto> {
  const bytes = new Uint8Array(99).fill(seed);
  const meta = { name: 'router.jpg', mime: 'image/jpeg', kind: 'image', bytes: 99, parts: 1, delivery: { v: 1 } };
  return { meta: { ...meta, digest: await digestFile(bytes) } as Attachment, bytes, url: '', ratio: 1, dispose() {} };
}

async function startGroup(): Promise<{ anna: GroupPhone; boris: GroupPhone; chat: GroupConversation }> {
  const { phones } = await startFriends();
  const [anna, boris] = phones;
  return { anna, boris, chat: await anna.chat(await groupOfPhones(phones)) };
}

const always = () => true;
/**
 * Built afresh at each call, so it shows the chat as it is now. It takes the first thread, which
 * is enough for chats with one card. Before the card has arrived the result is undefined in spite
 * of its type, and the last test waits for just that to end.
 */
const threadIn = ({ messages }: GroupConversation) => {
  const entries = messages.map(message => ({ message, author: message.author }));
  return [...buildPhotoPointIndex(entries).threads.values()][0]!;
};
const content = async () => ({
  photo: await photoOf(1),
  comparison: await photoOf(2),
  point: { x: 0.57, y: 0.75 },
  text: 'Which one?',
  topic: '',
});

test('a photo stands in the chat once, whatever fails on the way', async () => {
  const { chat } = await startGroup();
  // One sender for all attempts below: it holds the two message ids and remembers what was saved.
  // A new one would draw new ids and store the photo a second time.
  const card = createCardSending(chat);
  const reallySend = chat.sendAttachment.bind(chat);
  const send = vi.spyOn(chat, 'sendAttachment');
  const failing = new Error('No room');
  // First attempt: nothing gets stored, so the error comes through and the reserved place is gone
  // from the chat.
  send.mockRejectedValueOnce(failing);
  await expect(card.send(await content(), always)).rejects.toBe(failing);
  expect([card.isPhotoSaved, chat.messages.length]).toEqual([false, 0]);

  // The photo is stored, and nobody hears of it.
  send.mockImplementationOnce(async (meta, bytes, options, _, place) => {
    await reallySend(meta, bytes, options, () => {}, place);
    throw failing;
  });
  // Second attempt, after the stored photo: its error is swallowed because the message is found in
  // the chat, and the sender goes on to the comparison. That one fails for real, and withdraws the
  // wish to send on its way.
  let isWanted = true;
  send.mockImplementationOnce(async () => {
    isWanted = false;
    throw failing;
  });
  await expect(card.send(await content(), () => isWanted)).rejects.toBe(failing);
  expect(card.isPhotoSaved).toBe(true);
  // Third attempt: nobody wants it any more, so the check before the first step refuses it.
  await expect(card.send(await content(), () => isWanted)).rejects.toThrow('больше недоступны');

  // The fourth attempt finds the photo, skips it and stores the comparison. The fifth finds both
  // and sends nothing, which leaves two attachments.
  await card.send(await content(), always);
  await card.send(await content(), always);
  expect(chat.messages.filter(({ attachment }) => attachment)).toHaveLength(2);
  expect(threadIn(chat)).toMatchObject({ questions: [{ point: { x: 0.57, y: 0.75 } }], comparison: {} });
});

test('people say about a photo what the thread allows them', async () => {
  const { anna, boris, chat } = await startGroup();
  // The comparison is held back from the card so that it can be added later to a thread that
  // exists already. Adding it twice is refused, as the thread then has one.
  const { comparison, ...card } = await content();
  await createCardSending(chat).send(card, always);
  await sendComparison(chat, threadIn(chat), comparison);
  await expect(sendComparison(chat, threadIn(chat), comparison)).rejects.toThrow('недоступны');

  const theirs = await boris.chat(chat.summary.id);
  await vi.waitFor(() => expect(theirs.messages.filter(({ attachment }) => attachment)).toHaveLength(2));
  // A function, since the thread is rebuilt with every message and an answer should refer to its
  // latest state.
  const root = () => threadIn(theirs).root;
  const about = (step: Exclude<PhotoPointReply['step'], 'ask'>, text = ''): PhotoPointReply => ({
    step,
    question: root(),
    point: card.point,
    text,
  });
  const say = (reply: PhotoPointReply) => sendPhotoReply(theirs, root(), reply);
  const refused = (reply: PhotoPointReply) => expect(say(reply)).rejects.toThrow('недоступны');

  await say(about('comment', 'The blue one'));
  // Trimmed to nothing, and a comment has no action word to stand in for the text, so there is
  // nothing to send.
  await refused(about('comment', ' '));
  await refused(about('finish'));
  await refused(about('remove'));
  // A point with photo 1 lies on the comparison, and becomes the second question counted below.
  await say({ step: 'ask', point: { x: 0.1, y: 0.2, photo: 1 }, text: 'Or here' });
  // Two quick taps.
  await Promise.allSettled([say(about('agree', ' Sure ')), say(about('agree'))]);
  // Two taps leave one agreement under his key. Its text is the action word, a line break and the
  // trimmed comment, hence the match on a final line “Sure”.
  const { agreements, questions } = threadIn(theirs);
  expect([agreements.size, questions.length]).toEqual([1, 2]);
  expect(agreements.get(boris.key)?.entry.message.text).toMatch(/\nSure$/);
  // Having agreed, he can't comment on that question until he withdraws; after that he may agree
  // again.
  await refused(about('comment', 'One more thing'));
  await say(about('withdraw'));
  await say(about('agree'));

  // The author can't agree to her own question. She can finish, but first his agreement has to
  // reach her phone.
  await expect(sendPhotoReply(chat, threadIn(chat).root, about('agree'))).rejects.toThrow('недоступны');
  await vi.waitFor(() => expect(threadIn(chat).agreements.has(boris.key)).toBe(true));
  await sendPhotoReply(chat, threadIn(chat).root, {
    ...about('finish'),
    step: 'finish',
    question: threadIn(chat).root,
  });
  expect(threadIn(chat).finished).toMatchObject({ entry: { author: anna.key } });
  await vi.waitFor(() => expect(threadIn(theirs).finished).toBeTruthy());
  // Once the thread is finished on his phone too, even taking back an agreement is refused.
  await refused(about('withdraw'));
});

test('whoever asks decides nothing for those who answer', async () => {
  const { boris, chat } = await startGroup();
  const { comparison: _, ...card } = await content();
  await createCardSending(chat).send(card, always);
  const theirs = await boris.chat(chat.summary.id);
  await vi.waitFor(() => expect(threadIn(theirs)).toBeTruthy());
  const { root } = threadIn(theirs);
  const point = { x: 0.1, y: 0.2 };
  // The exact words that quote a finishing, sent as the text of an ordinary question. They must
  // stay mere text, even when the author comments on that question and so quotes them herself: the
  // thread stays open, and the comment counts as one response.
  const text = photoPointActionQuote('finish', point, entryRef(root), 'ru');
  await sendPhotoReply(theirs, root, { step: 'ask', point, text });

  await vi.waitFor(() => expect(threadIn(chat).questions).toHaveLength(2));
  const question = threadIn(chat).questions[1]!.entry;
  await sendPhotoReply(chat, root, { step: 'comment', question, point, text: 'What is that?' });
  const { finished, questions } = threadIn(chat);
  expect([finished, questions[1]!.responses.length]).toEqual([undefined, 1]);
});
