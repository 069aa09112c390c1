import { afterEach, expect, test, vi } from 'vitest';
import type { GroupMessage } from '@/model/messages/message-records';
import { newFile } from '../../media/file.fixture';
import { groupOfPhones, personOf, startFriends } from '../phones.fixture';
import { newEncoder, PART } from '../video/encoder.fixture';
import { fetchArchivePart } from './server-parts';

afterEach(() => vi.unstubAllGlobals());

const soon = <Result>(check: () => Result | Promise<Result>) => vi.waitFor(check);

test('files, recordings and videos reach those who are in the group, and nobody else', async () => {
  const { phones } = await startFriends();
  const [anna, boris, vera] = phones;
  const id = await groupOfPhones([anna, boris]);
  const sender = await anna.chat(id);
  const photo = await newFile('a.jpg', 2 * PART + 7);
  await sender.sendAttachment(photo.meta, photo.bytes);
  const sound = Buffer.alloc(3000, 5);
  await sender.sendVoice({ mime: 'audio/mp4', duration: 900, bytes: 3000, base64: sound.toString('base64') });
  const { source, film } = newEncoder(2 * PART + 9);
  const signal = new AbortController().signal;
  const place = sender.reserveOutgoing();
  await sender.sendStreamingGroupVideo(
    async () => source,
    undefined,
    {},
    () => {},
    place,
    signal,
  );

  const reader = await boris.chat(id);
  await soon(() => {
    expect(reader.messages).toHaveLength(3);
    expect(reader.messages.every(({ mediaDownload }) => !mediaDownload)).toBe(true);
  });
  const [first, second, third] = reader.messages as [GroupMessage, GroupMessage, GroupMessage];
  expect(Buffer.compare((await reader.attachmentData(first)).bytes, photo.bytes)).toBe(0);
  expect((await reader.voiceData(second)).base64).toBe(sound.toString('base64'));
  expect(Buffer.compare((await reader.attachmentData(third)).bytes, film)).toBe(0);
  await soon(() => expect(sender.messages.map(({ status }) => status)).toEqual(Array(3).fill('delivered')));

  // Somebody who comes later gets none of it, whatever they ask for.
  await anna.groups.add(id, [personOf(vera)]);
  await vera.decide(id);
  await Promise.all([anna, boris, vera].map(phone => phone.refresh()));
  const newcomer = await vera.chat(id);
  expect(newcomer.messages).toEqual([]);
  await expect(fetchArchivePart(newcomer, first, 0)).rejects.toMatchObject({ status: 410 });

  // Nor does somebody who was taken out, and nothing stays on their phone.
  await anna.groups.remove(id, boris.key);
  await boris.refresh();
  const asked = { groupId: id, epoch: reader.epoch, sender: anna.key, id: first.remote!.wireId, part: '0' };
  const path = `/api/groups/history/files/part?${new URLSearchParams(asked)}`;
  await expect(boris.groups.api.groupRequest(path)).rejects.toMatchObject({ status: 404 });
  expect([...boris.kill().blobs.values()].filter(value => value !== null)).toEqual([]);
});
