/*
 * Tests how a group chat sends to a server of protocol 1, and what happens when the server moves
 * to protocol 2 while a message waits. Each test begins with `start`, then replaces single answers
 * of the fake server to cause refusals and reads back the requests it received.
 */
import { expect, test } from 'vitest';
import { digestFile, encodeMediaBase64 } from '@/core/crypto/codecs';
import { open, type SealedBox } from '@/core/crypto/sealed-packets';
import { groupOf, idOf, newGroupChat, newPerson, refusal } from '../groups.fixture';

const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
const group = groupOf([anna, boris, clara]);
const [SEND, START, PART] = ['send', 'files/start', 'files/part'].map(step => `/api/groups/${step}`) as [
  string,
  string,
  string,
];

type Delivery = SealedBox & { recipient: string };

async function start() {
  const opened = await newGroupChat(anna, group);
  opened.hub.protocol = 1;
  opened.server.answers[SEND] = () => ({ delivered: false });
  return opened;
}

test('an older server gets the message once for each of the others', async () => {
  const { chat, server } = await start();
  await chat.sendText('Hello');
  const [{ deliveries }] = server.sent(SEND) as [{ deliveries: Delivery[] }];
  expect(deliveries.map(({ recipient }) => recipient)).toEqual([boris.publicKey, clara.publicKey]);
  const { data } = open(deliveries[0]!, boris, anna.publicKey);
  // Anna sends, so her epoch is the sender's and the delivery opened with Boris's keys carries
  // his.
  expect(data).toMatchObject({ text: 'Hello', groupId: group.id, senderEpoch: idOf(1), recipientEpoch: idOf(2) });
  expect(chat.messages).toMatchObject([{ text: 'Hello', status: 'queued' }]);
});

test('it gets a file for everybody who has not got it yet, and the same bytes again after a failure', async () => {
  const { chat, server } = await start();
  const bytes = new Uint8Array(1000).fill(7);
  const digest = await digestFile(bytes);
  const photo = { name: 'Photo.jpg', mime: 'image/jpeg', kind: 'image', bytes: 1000, parts: 1, digest } as const;
  // Clara counts as served from the start, so only Boris should get parts.
  server.answers[START] = ({ body }) =>
    (body as Delivery).recipient === clara.publicKey ? { delivered: true } : { uploaded: [] };
  server.answers[PART] = () => {
    throw refusal(500);
  };
  await expect(chat.sendAttachment(photo, bytes)).rejects.toThrow('No.');
  // Without the refusal the retry can finish; the message was kept after the failed attempt.
  delete server.answers[PART];
  await chat.retry(chat.messages[0]!.id);
  const [first, second, ...others] = server.sent(PART) as (Delivery & { part: number })[];
  // Two requests in all: the refused one and its repeat. Equality of the whole sealed request
  // shows that the part wasn't sealed anew, and the empty rest that nothing went to Clara.
  expect([second, others]).toEqual([first, []]);
  const { data, type } = open(first!, boris, anna.publicKey);
  expect([type, data.index, data.base64]).toEqual(['file-part', 0, encodeMediaBase64(bytes)]);
  expect(chat.messages).toMatchObject([{ status: 'queued' }]);
});

test('what waited for an older server leaves in the form of the new one', async () => {
  const { hub, chat, server } = await start();
  server.answers[SEND] = () => {
    throw refusal(500);
  };
  await expect(chat.sendText('Hello')).rejects.toThrow('No.');
  // The switch comes after the failure, so the message was first tried in the old form. The `seq`
  // of 1 in the new answer must then turn up in `remote`.
  hub.protocol = 2;
  server.answers['/api/groups/history/send'] = () => ({ seq: 1, createdAt: 5, expiresAt: 9e12 });
  await chat.retry(chat.messages[0]!.id);
  expect(chat.messages).toMatchObject([{ status: 'queued', remote: { format: 2, seq: 1 } }]);
});
