import { useMemo, useReducer } from 'react';
import { within } from '@/basics/within';
import type { Attachment } from '@/core/formats/attachment';
import { progressivePreviewRatio } from '@/core/formats/progressive-preview';
import { mediaResourceKey } from '@/core/storage/cache/media-resource-keys';
import type { AnyMessage } from '@/model/messages/message-records';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { readAttachmentGeometry, rememberAttachmentGeometry } from './geometry-cache';

/** Told the shape of a photo or video once it is known; `prepared` when a rendered picture has it. */
export type LearnRatio = (ratio: number, prepared: boolean) => void;

/** In design units, as all lengths here. A photo with words is as wide. */
export const ALBUM_WIDTH = 320;
const WIDEST = 248;
const NARROWEST = 120;
const HIGHEST = 360;
const USUAL_VIDEO = 4 / 3;
/** A strip lower than this has no room for its time, nor for a finger. */
const LOWEST = 64;

/** The size of a photo or video in a bubble, the same before and after it is loaded. */
export function mediaFrame({ kind, caption, roundVideo }: Attachment, ratio = 1): { width: number; height: number } {
  if (roundVideo) return { width: WIDEST, height: WIDEST };
  const width = kind === 'image' && caption ? ALBUM_WIDTH : within(HIGHEST * ratio, NARROWEST, WIDEST);
  return { width, height: within(width / ratio, LOWEST, HIGHEST) };
}

/**
 * Width by height of the photo or video of a message: as it was shown before, else as its little preview says. Whoever
 * has loaded it tells the true one.
 */
export function useMediaRatio(message: AnyMessage): [ratio: number | undefined, learn: LearnRatio] {
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const { attachment } = message;
  const isStreamed = 'mediaV2' in message && message.mediaV2 !== undefined;
  // Nobody knows the digest of a video until it is whole, and by then its shape was seen.
  const key = isStreamed ? `streamed:${message.from}:${message.id}` : attachment ? mediaResourceKey(message) : '';
  const preview = attachment?.delivery?.preview;
  const previewRatio = useMemo(() => progressivePreviewRatio(preview), [preview]);
  const ratio = readAttachmentGeometry(key)?.ratio ?? previewRatio ?? (isStreamed ? USUAL_VIDEO : undefined);
  const learn = useSteadyHandler((found: number, prepared: boolean) => {
    const settled = previewRatio && isNear(found, previewRatio) ? previewRatio : found;
    if (rememberAttachmentGeometry(key, settled, prepared)?.ratio !== ratio) draw();
  });
  return [ratio, learn];
}

/** A little preview has whole pixels only. The timeline must not move for the rest. */
const isNear = (one: number, other: number) => Math.abs(one / other - 1) < 0.02;
