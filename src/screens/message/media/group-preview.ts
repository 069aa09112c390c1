/*
 * Tells whether a group's video can be played while it is still being fetched, draws a poster from
 * its first bytes and opens it as a growing video. All three start from one lookup, by source and
 * message key, that accepts a preview only when its buffer can already be played. Subscriptions
 * are handed back as functions, and callers must call them to stop listening.
 */
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';
import { within } from '@/basics/within';
import {
  type GroupVideoPreview,
  groupPreviewKey,
  readGroupPreview,
  watchGroupPreview,
} from '@/chat/groups/video/video-preview';
import { videoBeginningPreview } from '@/chat/media/prepare/delivery-preview';
import { canPlayGrowing, type GrowingVideo, openGrowingVideo } from '@/core/storage/cache/growing-video';
import type { AnyMessage } from '@/model/messages/message-records';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/**
 * In bytes: 4 MiB, the longest beginning a poster is drawn from.
 */
const MOST_FOR_POSTER = 2 ** 22;
/**
 * 512 KiB, the least that the next attempt waits for.
 */
const LEAST_MORE = 2 ** 19;

/**
 * Only messages with an `author` are looked up; for others, or without a source, there is no
 * preview.
 */
function previewOf(source: object | undefined, message: AnyMessage): GroupVideoPreview | undefined {
  const preview = source && 'author' in message ? readGroupPreview(source, groupPreviewKey(message)) : undefined;
  return preview && canPlayGrowing(preview.buffer) ? preview : undefined;
}

/** Whether the video of a group's message can be played although it still comes in. */
export function useIsPreviewed(source: object | undefined, message: AnyMessage): boolean {
  const key = source && 'author' in message && message.from === 'peer' ? groupPreviewKey(message) : undefined;
  // Must stay the same function between renders, or the store would be left and joined again each
  // time.
  const watch = useCallback(
    (changed: () => void) => (key === undefined ? () => {} : watchGroupPreview(source!, key, changed)),
    [source, key],
  );
  // Gives a boolean, so a change in the preview that leaves the answer as it was draws nothing
  // again.
  const read = () => message.mediaDownload === 'pending' && previewOf(source, message) !== undefined;
  return useSyncExternalStore(watch, read);
}

/** The picture of a video that came without one, drawn from its beginning: from more of it as long as that isn't enough. */
export function useGroupPoster(
  source: object | undefined,
  message: AnyMessage,
  isPreviewed: boolean,
): string | undefined {
  const isWanted = isPreviewed && !message.attachment!.delivery?.preview;
  const [poster, setPoster] = useState<string>();
  const start = useSteadyHandler((signal: AbortSignal) => {
    const preview = previewOf(source, message);
    let wanted = 1;
    let isDrawing = false;
    return preview?.watch(async content => {
      if (!content || isDrawing || content.length < wanted) return;
      isDrawing = true;
      const beginning = content.slice(0, MOST_FOR_POSTER);
      // Once the full 4 MiB were tried, more bytes can't help, so no length is enough for another
      // attempt.
      wanted = beginning.length === MOST_FOR_POSTER ? Number.POSITIVE_INFINITY : nextAttempt(beginning.length);
      const { preview: drawn } = await videoBeginningPreview(beginning, signal);
      // Stays set after a success, which ends the attempts; without a picture it opens the way for
      // the next one.
      isDrawing = drawn !== undefined;
      if (!signal.aborted) setPoster(drawn);
    });
  });
  useEffect(() => {
    if (!isWanted) return;
    const control = new AbortController();
    const stop = start(control.signal);
    return () => {
      stop?.();
      control.abort();
    };
  }, [isWanted, start]);
  return isWanted ? poster : undefined;
}

/**
 * After 100 KiB the next attempt waits for 512 KiB, after 1 MiB for 2 MiB, after 3 MiB for 4 MiB.
 */
const nextAttempt = (size: number) => within(2 * size, LEAST_MORE, MOST_FOR_POSTER);

/** Nothing for all that isn't such a video. */
export function openGroupPreview(source: object | undefined, message: AnyMessage): Promise<GrowingVideo> | undefined {
  const preview = previewOf(source, message);
  return preview && openGrowingVideo(preview.buffer.length, take => watchAttempts(source!, preview.key, take));
}

/** When the fetching breaks off another attempt begins later, with the same bytes: who plays the video can wait for them. */
function watchAttempts(source: object, key: string, take: (content: Uint8Array) => void): () => void {
  let leave = () => {};
  const follow = () => {
    // The attempt before is left first, so that bytes never come from two at once.
    leave();
    leave = readGroupPreview(source, key)?.watch(content => content && take(content)) ?? (() => {});
  };
  const stop = watchGroupPreview(source, key, follow);
  // Joins the attempt that is already running, without waiting for a change.
  follow();
  return () => {
    stop();
    leave();
  };
}
