/*
 * Sends three photos as one album through a sender that fails once, then retries the job that is
 * left. The album must arrive complete, in order and under one id, with no job or cached file
 * remaining.
 */
import { beforeEach, expect, test } from 'vitest';
import { eventually, newFileServer, startChat } from '@/chat/media/file.fixture';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { pendingAttachmentJobs, retryAttachmentJob } from '@/core/storage/media/attachment-jobs';
import { cached, jpeg, pickedFile } from '@/screens/media/prepare/photo.fixture';
import { sendPicked } from './send-picked';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('an album leaves whole and in its order, also when one photo needs a second attempt', async () => {
  const server = newFileServer();
  const { chat } = await startChat(server);
  const photos = await Promise.all(
    [1, 2, 3].map(async number => ({
      ...(await pickedFile(`${number}.jpg`, jpeg(100, 100, 1000 + number))),
      originalMedia: true,
    })),
  );
  let attempts = 0;
  sendPicked(photos, {
    scope: chat,
    async onSend(meta, bytes, saved, place) {
      // Only the second call throws. The counter runs on, so later calls, those of the retry among
      // them, go through.
      if (++attempts === 2) throw new Error('The disk is full.');
      await chat.sendAttachment(meta, bytes, {}, saved, place);
    },
  });
  const failed = await eventually(() => {
    // The whole album is one job, so others must be empty.
    const [job, ...others] = pendingAttachmentJobs(chat);
    expect([job?.error, others]).toEqual(['The disk is full.', []]);
    return job!;
  });
  retryAttachmentJob(failed);
  await eventually(() => expect(chat.messages.map(({ status }) => status)).toEqual(Array(3).fill('queued')));
  // The first message lends its id to the album: the second photo, for example, carries that id
  // with index 1 and count 3.
  const id = chat.messages[0]!.id;
  expect(chat.messages.map(({ attachment }) => [attachment!.name, attachment!.album])).toEqual(
    [0, 1, 2].map(index => [`${index + 1}.jpg`, { id, index, count: 3 }]),
  );
  await eventually(() => expect([pendingAttachmentJobs(chat), cached()]).toEqual([[], []]));
});
