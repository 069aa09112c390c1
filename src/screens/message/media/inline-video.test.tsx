/*
 * Plays a streamed video inside its message bubble and follows it from arriving to whole. The same
 * message exists in two versions with one id, and rendering the second over the first stands for
 * the end of the download. Players are taken from the in-memory `videos` list and told by hand
 * that they are ready or have failed. Two of the tests replace the native module and the picture
 * inspection to steer how a still is made, and put both back at the end.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { claimVoicePlayback } from '@/basics/playback-claim';
import { applyLanguage } from '@/core/i18n/language';
import { syncMediaResources } from '@/core/storage/cache/media-resources';
import type { ChatMessage } from '@/model/messages/message-records';
import { mediaV2FinalCard, mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { provideNativeModule } from '@/native/find-module.memory';
import { files } from '@/platform/files';
import { pictures } from '@/platform/pictures';
import { videos } from '@/platform/video-player.memory';
import { heldMedia } from '@/screens/media/resource/held-media.fixture';
import { MessageBubble } from '../bubble/message-bubble';

applyLanguage('ru');
afterEach(cleanup);

const times = { sourceBytes: 9, durationMs: 8000, segmentDurationMs: 1000 };
/**
 * Nine bytes are reserved here, while the whole video has eight, so the two sizes can be told
 * apart on the screen.
 */
const attachment = mediaV2ProvisionalAttachment({ name: 'lake.mp4', reservedBytes: 9 });
const arriving: ChatMessage = {
  id: 'a'.repeat(32),
  from: 'peer',
  text: '',
  time: 1,
  status: 'delivered',
  mediaDownload: 'pending',
  attachment,
  mediaV2: { v: 2, state: 'open', reservedBytes: 9, maxSegments: 5, ...times },
};
/**
 * Spreading the final card over the message couldn't remove this field, and with it the video
 * would still count as pending.
 */
const { mediaDownload: _, ...rest } = arriving;
const whole: ChatMessage = {
  ...rest,
  ...mediaV2FinalCard(attachment, { ...times, actualBytes: 8, actualSegments: 4, digest: 'd'.repeat(64) }),
};

test('a video plays on in its message when the rest of it has come, until something else is heard', async () => {
  const { source } = heldMedia();
  source.mediaV2Resource = async ({ mediaV2 }) => ({ uri: `file:///${mediaV2!.state}.mp4`, bytes: 9 });
  const { rerender } = render(<MessageBubble message={arriving} mediaSource={source} />);
  fireEvent.click(await screen.findByRole('button', { name: 'Воспроизвести видео' }));
  // This is the first test that makes players, so the first in the list is its own.
  const [video] = videos;
  act(() => video!.tell({ isReady: true }));

  // Its file is another one now, and the old one is given up before the row hears of it.
  await act(async () => syncMediaResources(source, [{ source, messages: [whole] }]));
  expect(screen.queryByText('Медиа удалено.')).toBeNull();
  rerender(<MessageBubble message={whole} mediaSource={source} />);
  await screen.findByRole('button', { name: 'Приостановить видео' });
  // Still the one player from before: the video went on and wasn't started again from the new
  // address.
  expect([videos.length, screen.queryAllByTestId('video').length]).toEqual([1, 1]);

  // Someone else claims the playback, as a voice message would: the player goes away and the
  // button offers to play again.
  act(() => void claimVoicePlayback(() => {}));
  await screen.findByRole('button', { name: 'Воспроизвести видео' });
  expect(screen.queryByTestId('video')).toBeNull();
});

test('a video that is whole just as somebody presses play is played from its file', async () => {
  const { source } = heldMedia();
  source.mediaV2Resource = async ({ mediaV2 }) => ({ uri: `file:///${mediaV2!.state}.mp4`, bytes: 9 });
  const { rerender } = render(<MessageBubble message={arriving} mediaSource={source} />);
  // Players of earlier tests stay in the list, so this one counts from here.
  const known = videos.length;
  fireEvent.click(await screen.findByRole('button', { name: 'Воспроизвести видео' }));
  // The player fails while the row still has the old address, so there is nothing to change to
  // until the whole message is rendered.
  act(() => videos[known]!.tell({ hasFailed: true }));
  rerender(<MessageBubble message={whole} mediaSource={source} />);
  // One player for the arriving video and a second one for its file, without another press.
  await waitFor(() => expect(videos).toHaveLength(known + 2));
  act(() => videos[known + 1]!.tell({ isReady: true }));
  await screen.findByRole('button', { name: 'Приостановить видео' });
});

test('a video whose still is none can be played, and tells what it may take while it comes in', async () => {
  const { source } = heldMedia();
  source.mediaV2Resource = async () => ({ uri: 'file:///lake.mp4', bytes: 9 });
  // Stands in for the native side: writes nine bytes where the still should go and reports a size
  // of 20 by 10.
  const preparePreview = async (_video: string, _: boolean, target: string) => {
    await files.write(target, new Uint8Array(9));
    return { width: 20, height: 10 };
  };
  provideNativeModule('ZidaZiver', { preparePreview });
  // The still is written but can't be read as a picture, so the video is left without one.
  const inspect = vi.spyOn(pictures, 'inspect').mockRejectedValue(new Error('No picture'));
  const { rerender } = render(<MessageBubble message={arriving} mediaSource={source} />);
  await waitFor(() => expect(inspect).toHaveBeenCalled());
  // Lets the promises that are still open run out, so that the rejection has had its effect before
  // the screen is checked.
  await act(async () => {});
  await screen.findByRole('button', { name: 'Воспроизвести видео' });
  expect(screen.queryByRole('alert')).toBeNull();
  // While the video comes in its size is only a limit, the 9 reserved bytes; once whole it is the
  // actual 8.
  screen.getByText('до 9 Б');
  rerender(<MessageBubble message={whole} mediaSource={source} />);
  screen.getByText('8 Б');
  // The spy and the module outlive a test, so the next one would meet them if they weren't put
  // back.
  inspect.mockRestore();
  provideNativeModule('ZidaZiver', null);
});

test('a video that is whole before its first still was drawn has no failure to tell', async () => {
  const { source } = heldMedia();
  source.mediaV2Resource = async ({ mediaV2 }) => ({ uri: `file:///${mediaV2!.state}.mp4`, bytes: 9 });
  const preparePreview = vi.fn(async (video: string, _: boolean, target: string) => {
    // The still of the whole video never gets ready, so an alert could only come from the old one.
    if (!video.includes('open')) return new Promise(() => {});
    await files.write(target, new Uint8Array(9));
    return { width: 20, height: 10 };
  });
  provideNativeModule('ZidaZiver', { preparePreview });
  let vanish = () => {};
  // Holds the inspection of the first still open until the test lets it fail.
  const gone = new Promise<never>((_, reject) => {
    vanish = () => reject(new Error('No such file'));
  });
  const inspect = vi.spyOn(pictures, 'inspect').mockReturnValue(gone);
  const { rerender } = render(<MessageBubble message={arriving} mediaSource={source} />);
  await waitFor(() => expect(inspect).toHaveBeenCalled());
  await act(async () => syncMediaResources(source, [{ source, messages: [whole] }]));
  rerender(<MessageBubble message={whole} mediaSource={source} />);
  // The second call shows that the row has moved on to the whole file. Only then does the old
  // still fail, which is the order this test is about.
  await waitFor(() => expect(preparePreview).toHaveBeenCalledTimes(2));
  await act(async () => vanish());
  // A failure that belongs to the address given up must not be shown for the new one.
  expect(screen.queryByRole('alert')).toBeNull();
  inspect.mockRestore();
  provideNativeModule('ZidaZiver', null);
});
