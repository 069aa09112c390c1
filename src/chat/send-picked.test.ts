/*
 * Sends picked files through the queue of the app and checks their order, second attempts and what
 * happens when a chat is cleared. `sendPicked` takes the places in the chat first and leaves the
 * work to jobs, so the tests let a job fail or hold it up, look at it with `pendingAttachmentJobs`
 * and start it again with `retryAttachmentJob`. The work goes on in the background, so results are
 * awaited with `eventually`.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { GroupAudienceChangedError, GroupRevisedError } from '@/chat/groups/conversation/errors';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { pendingAttachmentJobs, retryAttachmentJob } from '@/core/storage/media/attachment-jobs';
import { awaitLocalMessageSave } from './local-save';
import { eventually, newFileServer, startChat } from './media/file.fixture';
import { cached, jpeg, pickedFile } from './media/prepare/photo.fixture';
import { createRelay, plan } from './media/streaming/transfer.fixture';
import { startVideoChat, videoDevice, videoServer } from './media/video-chat.fixture';
import type { OutgoingIntent } from './outgoing-intent';
import { clearChat } from './personal/changes/clear-chat';
import { newFriend } from './personal/conversation/conversation.fixture';
import { pickedMediaSender, sendPicked } from './send-picked';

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
  void sendPicked(photos, {
    scope: chat,
    async onSend(meta, bytes, saved, place) {
      // The second photo fails before the chat gets it. The third doesn't wait for it, so in the
      // end the failed job is the only one left.
      if (++attempts === 2) throw new Error('The disk is full.');
      await chat.sendAttachment(meta, bytes, {}, saved, place);
    },
  });
  const failed = await eventually(() => {
    const [job, ...others] = pendingAttachmentJobs(chat);
    expect([job?.error, others]).toEqual(['The disk is full.', []]);
    return job!;
  });
  retryAttachmentJob(failed);
  await eventually(() => expect(chat.messages.map(({ status }) => status)).toEqual(Array(3).fill('queued')));
  const id = chat.messages[0]!.id;
  // The second photo was stored last and still stands in the middle, as its place was taken at the
  // start. The album has the id of its first message.
  expect(chat.messages.map(({ attachment }) => [attachment!.name, attachment!.album])).toEqual(
    [0, 1, 2].map(index => [`${index + 1}.jpg`, { id, index, count: 3 }]),
  );
  await eventually(() => expect([pendingAttachmentJobs(chat), cached()]).toEqual([[], []]));
});

test('a video is made anew when its group has changed, and waits for the user when somebody has come', async () => {
  const given: OutgoingIntent[] = [];
  const scope = {
    // A new object each time, so that places can be told apart by identity.
    reserveOutgoing: (): OutgoingIntent => ({ id: '', time: 0, cancel: vi.fn(), deferPreparationFailure() {} }),
  };
  void sendPicked([await pickedFile('lake.mp4', new Uint8Array(9))], {
    scope,
    onSend: async () => {},
    async onGroupVideo(_open, _caption, saved, place) {
      given.push(place);
      // A revised group is tried again at once, with the same place. A changed audience cancels
      // the place and fails the job until the user tries again.
      if (given.length === 1) throw new GroupRevisedError();
      if (given.length === 2) throw new GroupAudienceChangedError();
      saved();
    },
  });
  retryAttachmentJob(
    await eventually(() => {
      const [job] = pendingAttachmentJobs(scope);
      expect(job?.error).toContain('Состав чата изменился.');
      return job!;
    }),
  );
  await eventually(() => expect(pendingAttachmentJobs(scope)).toEqual([]));
  // Three attempts on two places: the first two share one, the third has its own.
  expect([given.length, new Set(given).size]).toEqual([3, 2]);
  expect(given[1]!.cancel).toHaveBeenCalled();
});

test.each(['onSendVideo', 'onGroupVideo'])(
  'a film that can’t be made smaller leaves as it was picked (%s)',
  async way => {
    const { chat } = await startChat(newFileServer());
    const refuse = async () => {
      throw new Error('Nobody can read it.');
    };
    // Only the way under test is replaced. The ordinary way for files stays, and the film leaves
    // by it in the end.
    await sendPicked([await pickedFile('lake.mov', new Uint8Array(9))], { ...pickedMediaSender(chat), [way]: refuse });
    const failed = await eventually(() => {
      const [job] = pendingAttachmentJobs(chat);
      expect(job?.error).toBe('Nobody can read it.');
      return job!;
    });
    // 9 bytes are within the limit for videos, so the next attempt skips the encoder. The name and
    // the size below show that the file is unchanged.
    failed.useOriginal!();
    retryAttachmentJob(failed);
    await eventually(() => expect(chat.messages).toMatchObject([{ attachment: { name: 'lake.mov', bytes: 9 } }]));
  },
);

test('a film that is too large to leave as it was picked is made smaller all the same', async () => {
  const { chat } = await startChat(newFileServer());
  // Only `size` says 128 MiB: the limit is checked against that, not against the data.
  const film = { ...(await pickedFile('lake.mp4', new Uint8Array(9))), size: 2 ** 27 };
  const onSendVideo = vi.fn(async (_film, _isOriginal, saved: () => void) => saved());
  onSendVideo.mockRejectedValueOnce(new Error('The server is away.'));
  await sendPicked([film], { ...pickedMediaSender(chat), onSendVideo });
  const [failed] = await eventually(() => {
    const jobs = pendingAttachmentJobs(chat);
    expect(jobs).toMatchObject([{ error: 'The server is away.' }]);
    return jobs;
  });
  // Too large for the ordinary way, so the choice can't lead there: the second attempt calls
  // `onSendVideo` again.
  failed!.useOriginal!();
  retryAttachmentJob(failed!);
  await eventually(() => expect(pendingAttachmentJobs(chat)).toEqual([]));
  expect(onSendVideo).toHaveBeenCalledTimes(2);
});

test('what is written after films stands below them, also when one needs a second attempt', async () => {
  const relay = createRelay();
  const device = videoDevice(relay);
  const { chat } = await startVideoChat(videoServer(newFriend(), relay), device);
  let attempts = 0;
  device.beforeKey = async () => {
    // The first film passes, the second fails, and its second attempt is the third call.
    if (++attempts === 2) throw new Error('The disk is full.');
  };
  const films = await Promise.all(['1.mp4', '2.mp4'].map(name => pickedFile(name, new Uint8Array(plan.sourceBytes))));
  await sendPicked(films, pickedMediaSender(chat));
  // The places of both films are taken by now, so the text gets one below them even though the
  // second film is stored after it.
  await awaitLocalMessageSave(saved => chat.sendText('Look at the second one!', saved));
  const failed = await eventually(() => {
    const [job] = pendingAttachmentJobs(chat);
    expect(job?.error).toBe('The disk is full.');
    return job!;
  });
  retryAttachmentJob(failed);
  const kinds = () => chat.messages.map(({ attachment }) => attachment?.kind ?? 'text');
  await eventually(() => expect([kinds(), attempts]).toEqual([['video', 'video', 'text'], 3]));
});

test.each(['is streamed', 'goes as a file'])(
  'a recording leaves while a film above it is being prepared that %s',
  async way => {
    const relay = createRelay();
    const isStreamed = way === 'is streamed';
    const { chat } = await (isStreamed
      ? startVideoChat(videoServer(newFriend(), relay), videoDevice(relay))
      : startChat(newFileServer()));
    let goOn = () => {};
    // Holds the film up right before it is prepared, until `goOn` is called.
    const begin = vi.fn(() => new Promise<void>(resolve => (goOn = resolve)));
    const picked = await pickedFile('lake.mp4', new Uint8Array(9));
    const film = { ...picked, size: plan.sourceBytes, originalMedia: true };
    await sendPicked([film], { ...pickedMediaSender(chat), begin });
    await eventually(() => expect(begin).toHaveBeenCalled());
    void chat.sendVoice({ mime: 'audio/ogg', duration: 1000, bytes: 3, base64: 'AAAA' });
    // Places of videos don't hold back what comes after them, so the recording is there alone for
    // now.
    await eventually(() => expect(chat.messages).toMatchObject([{ voice: {}, status: 'queued' }]));
    goOn();
    // The film comes later and still stands above: its place is the older one.
    await eventually(() => expect(chat.messages).toMatchObject([{ attachment: { kind: 'video' } }, { voice: {} }]));
  },
);

test('who clears a chat takes back what is still being prepared for it', async () => {
  const relay = createRelay();
  const device = videoDevice(relay);
  const { chat } = await startVideoChat(videoServer(newFriend(), relay), device);
  let goOn: (() => void) | undefined;
  device.beforeKey = () => new Promise(resolve => (goOn = resolve));
  const film = { ...(await pickedFile('lake.mp4', new Uint8Array(plan.sourceBytes))), size: plan.sourceBytes };
  await sendPicked([film, await pickedFile('notes.txt', new Uint8Array(9))], pickedMediaSender(chat));
  // Set only when the film has got as far as its key, so the chat is cleared in the middle of the
  // work, with the text file behind it in the queue.
  await eventually(() => expect(goOn).toBeDefined());
  await clearChat(chat);
  // Lets the work go on after the clearing: it has to notice that and neither show nor upload
  // anything.
  goOn!();
  await eventually(() => expect([device.released, cached()]).toEqual([[false], []]));
  expect([chat.messages, relay.uploads]).toEqual([[], []]);
});
