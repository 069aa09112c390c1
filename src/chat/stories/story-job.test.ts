/*
 * Drives the publishing job of a picked photo by hand, with preparation, upload and the server's
 * policy mocked. `confirmed` warms a draft, confirms the photo and takes the task from the mocked
 * queue; `run` then executes it as often as a test needs. Between the two, tests change `wanted`
 * or the next result of a mock, and the recorded calls show what was made ready again.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { sharedTime } from '@/basics/shared-time';
import { type AttachmentTask, enqueueAttachmentJob } from '@/core/storage/media/attachment-jobs';
import { DEFAULT_STORY_QUALITY, type StoryQuality } from '@/net/api/records/story-quality';
import { prepareNativeAttachment } from '../media/prepare/attachment';
import type { PickedFile } from '../media/prepare/picked-file';
import type { Messenger } from '../personal/messenger/messenger';
import { publishServerStory } from './publish';
import { newStory } from './stories.fixture';
import { StoryDraftPreparation } from './story-draft';
import { publishPicked, warmStory } from './story-job';

vi.mock(import('../media/prepare/attachment'), () => ({ prepareNativeAttachment: vi.fn() }));
// The queue only records the task, so nothing runs until a test calls `run`.
vi.mock(import('@/core/storage/media/attachment-jobs'), async load => ({
  ...(await load()),
  enqueueAttachmentJob: vi.fn(),
}));
vi.mock(import('./publish'), () => ({ publishServerStory: vi.fn(), discardServerStoryUpload: vi.fn() }));
// `wanted` is read at each request, so a test can change the server's wish after the photo was
// confirmed.
vi.mock(import('./feed'), () => ({
  feedOf: () => ({ open: async () => ({ getStoryPolicy: async () => wanted }) }) as never,
}));

const prepare = vi.mocked(prepareNativeAttachment);
const publish = vi.mocked(publishServerStory);
const photo: PickedFile = {
  id: 'a',
  uri: 'file:///a.jpg',
  name: 'a.jpg',
  mime: 'image/jpeg',
  kind: 'image',
  size: 9,
  originalMedia: false,
  originalPhoto: false,
};
let wanted: StoryQuality = DEFAULT_STORY_QUALITY;
let published = 0;

beforeEach(async () => {
  wanted = DEFAULT_STORY_QUALITY;
  published = 0;
  const { meta, bytes } = await newStory();
  prepare.mockReset().mockResolvedValue({ meta, bytes });
  publish.mockReset().mockResolvedValue();
});

async function confirmed(): Promise<AttachmentTask> {
  const draft = new StoryDraftPreparation();
  warmStory(draft, photo, DEFAULT_STORY_QUALITY);
  const file = { ...photo, caption: ' The lake ' };
  const queued = publishPicked({} as Messenger, file, DEFAULT_STORY_QUALITY, draft, () => published++);
  // The screen goes: what was handed over stays.
  draft.clear();
  // The warmed preparation starts a microtask after `warmStory`, so it has been called by now, and
  // a later abort shows in its recorded signal.
  await queued;
  return vi.mocked(enqueueAttachmentJob).mock.lastCall![0];
}
const handOn = vi.fn();
const run = (job: AttachmentTask) => job.work(new AbortController().signal, () => {}, handOn);

test('what was made ready during the caption leaves at once, and isn’t made ready again after a failure', async () => {
  const job = await confirmed();
  publish.mockImplementationOnce(async () => {
    expect(handOn).toHaveBeenCalledOnce();
    throw new Error('No connection');
  });
  await expect(run(job)).rejects.toThrow('No connection');
  expect([prepare.mock.calls.length, published]).toEqual([1, 0]);
  // The job kept the attachment from its first run, so this one goes straight to publishing, with
  // the same id and caption.
  await run(job);
  expect([prepare.mock.calls.length, published]).toEqual([1, 1]);
  const [first, second] = publish.mock.calls.map(([, { story, meta }]) => ({ id: story.id, caption: meta.caption }));
  expect(first).toEqual({ id: job.story!.id, caption: 'The lake' });
  expect(second).toEqual(first);
});

test('it is made ready anew when the server wants another quality, when that had failed, and uncompressed on request', async () => {
  const changed = await confirmed();
  // The other photo setting changes the key. The job therefore aborts the warmed preparation and
  // starts its own: the first recorded signal is aborted, the second isn't.
  wanted = { ...DEFAULT_STORY_QUALITY, revision: 2, photo: '2560' };
  await run(changed);
  expect(prepare.mock.calls.map(([, , signal]) => signal.aborted)).toEqual([true, false]);

  // The first rejection hits the warmed preparation, where the draft turns it into nothing; the
  // second hits the job's own attempt and fails the run. The third call gets the result from
  // `beforeEach`, which `mockClear` leaves in place.
  prepare.mockClear().mockRejectedValueOnce(new Error('Too large')).mockRejectedValueOnce(new Error('Too large'));
  wanted = DEFAULT_STORY_QUALITY;
  const failing = await confirmed();
  await expect(run(failing)).rejects.toThrow('Too large');
  failing.useOriginal!();
  await run(failing);
  expect(prepare.mock.calls.map(([file]) => file.originalPhoto)).toEqual([false, false, true]);
});

test('after its day nothing is published', async () => {
  const job = await confirmed();
  // The status began at or before this moment, so a day later its end is reached, and the end
  // itself already counts as over. Only `Date` is faked; timers and promises go on as usual.
  vi.useFakeTimers({ now: sharedTime() + 86_400_000, toFake: ['Date'] });
  await expect(run(job)).rejects.toThrow('Срок статуса истёк');
  vi.useRealTimers();
  expect(publish).not.toHaveBeenCalled();
});
