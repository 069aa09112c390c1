import type { PickedFile } from './media/prepare/picked-file';

type PickedMedia = Pick<PickedFile, 'kind' | 'roundVideo'>;

/** Whether a video is sent while it is still being encoded. `isOffered`: the chat can do that. */
export function isPersonalStreamingVideo({ kind, roundVideo }: PickedMedia, isOffered: boolean): boolean {
  return isOffered && kind === 'video' && !roundVideo;
}

/** Sends a picked file the way that its kind wants. */
export async function dispatchPersonalPickedMedia({
  file,
  video,
  legacy,
}: {
  file: PickedMedia;
  video?: (() => Promise<void>) | undefined;
  legacy: () => Promise<void>;
}): Promise<void> {
  await (video && isPersonalStreamingVideo(file, true) ? video() : legacy());
}
