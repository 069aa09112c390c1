/*
 * Hands sealed shares to a chat as the system's share sheet would, and checks that a good one
 * becomes one sent message and that a wrong one is refused without a message. `startShare` gives a
 * server, a chat and two builders: `sealed` makes a box from the chat's own identity, and `job`
 * wraps such a box with the owner, id, time and target that the import compares with it.
 */
import { beforeEach, expect, test } from 'vitest';
import { digestFile } from '@/core/crypto/codecs';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { type PeerPacketType, seal } from '@/core/crypto/sealed-packets';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { accountCryptoModule } from '@/native/account-crypto-module';
import { randomBytes } from '@/platform/random';
import { newFile, newFileServer, partOf, startChat } from '../../../media/file.fixture';
import { idOf } from '../../conversation/conversation.fixture';
import type { PersonalShareJob } from './share-import';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

async function startShare() {
  const server = newFileServer();
  const started = await startChat(server);
  const { chat, identity } = started;
  // The time is fixed at 1000 because the import demands the same time in the box and in the job.
  const sealed = (type: PeerPacketType, data: object, id = idOf(1)) =>
    seal({ ...chat.packet(type, { ...data }, id), time: 1000 }, identity, randomBytes);
  // `more` overrides fields after the box was sealed, so a test can make job and box disagree.
  const job = (type: PeerPacketType, data: object, more: Partial<PersonalShareJob> = {}): PersonalShareJob => {
    const target = { kind: 'peer', id: chat.peer };
    return { owner: identity.publicKey, id: idOf(1), time: 1000, target, header: sealed(type, data), ...more };
  };
  return { ...started, server, sealed, job };
}

test('what another app has shared leaves once, as it was sealed there', async () => {
  const { chat, shown, identity, server, sealed, job } = await startShare();
  // In base64 a run of 0xff bytes becomes a run of '/', the one character that gets a backslash
  // below. This is the worst case: the text of a part grows to about double its length.
  const bytes = new Uint8Array(3 * FILE_PART_BYTES).fill(0xff);
  const { meta } = await newFile('a.jpg', bytes.length, { digest: await digestFile(bytes) });
  const whole = [0, 1, 2].map(index => partOf({ meta, bytes }, index));
  // The system writes each stroke with a mark before it: that is more than the server takes.
  const packet = { ...chat.packet('file-part', { index: 1, base64: whole[1] }, idOf(1)), time: 1000 };
  const marked = JSON.stringify(packet).replaceAll('/', '\\/');
  const long = JSON.parse(await accountCryptoModule().mediaSealBox(marked, chat.peer, identity.secretKey, idOf(9)));
  // One part that fits, one that is too long, and one that the share sheet has not sealed at all.
  const parts = [sealed('file-part', { index: 0, base64: whole[0] }), long, undefined];

  const share = job('attachment', { attachment: meta });
  const take = () => chat.importSystemShare(share, bytes, async index => parts[index]);
  // Two imports at the same time, then a retry and a third import: still one message.
  await Promise.all([take(), take()]);
  await chat.retry(idOf(1));
  await take();
  expect(shown.messages).toMatchObject([{ id: idOf(1), from: 'me', time: 1000, text: 'Фото', status: 'queued' }]);
  expect(server.partsOf(identity.publicKey, idOf(1))).toEqual(whole);
  const { header, parts: sent } = server.files.get(idOf(1))!;
  // The header and part 0 arrive with the very ciphertext that was shared, while the part that was
  // too long has been sealed again and is shorter.
  expect([header, sent.get(0)]).toEqual([share.header.ciphertext, parts[0]]);
  expect(sent.get(1)!.ciphertext.length).toBeLessThan(710_000);
});

test('what was not shared into this chat, or is no message, is refused', async () => {
  const { chat, shown, sealed, job } = await startShare();
  const gone = 'Контакт удалён.';
  const wrong = 'Неверное содержимое конверта.';
  const text = { text: 'Hello' };
  const { meta, bytes } = await newFile('a.jpg', 10);
  // In order: another epoch, another owner, another time than in the box, another message id in
  // the box, a kind that is no message, a text with a contact attached, and a part of another
  // file.
  const cases: [PersonalShareJob, string][] = [
    [job('text', text, { target: { kind: 'peer', id: chat.peer, epoch: idOf(3) } }), gone],
    [job('text', text, { owner: chat.peer }), gone],
    [job('text', text, { time: 1001 }), wrong],
    [job('text', text, { header: sealed('text', text, idOf(2)) }), wrong],
    [job('reaction', { messageId: idOf(5), author: chat.peer, emoji: '❤️' }), wrong],
    [job('text', { ...text, sharedContact: { name: 'Clara', publicKey: 'c'.repeat(64) } }), wrong],
    [job('attachment', { attachment: meta }), 'Фрагмент относится к другому файлу.'],
  ];
  for (const [share, failure] of cases) {
    // Sealed under id 2 while the jobs have id 1. Only the last case gets as far as reading it, as
    // the others fail on the job or its content.
    const foreign = async () => sealed('file-part', { index: 0, base64: partOf({ meta, bytes }, 0) }, idOf(2));
    await expect(chat.importSystemShare(share, bytes, foreign)).rejects.toThrow(failure);
  }
  expect(shown.messages).toEqual([]);
});
