import { useEffect, useState } from 'react';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { MESSAGE_TEXT_LIMIT, MESSAGE_TOO_LONG } from '@/core/formats/message-limits';
import type { StoryQuality } from '@/net/api/records/story-quality';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useBegunWords, useLeftWords } from '@/ui/kit/windows/unsent-words';
import type { CameraMode } from './camera-control';
import { pickInstead } from './pick-instead';
import { useCapture } from './use-capture';

/** Within 24 hours. */
export const MOST_STORIES = 15;

export type StoryHost = {
  /** How many stories the user has now. */
  count: number;
  /** Undefined while it's being loaded. */
  quality: StoryQuality | undefined;
  qualityError: string;
  onClose: () => void;
  /**
   * Gets what was taken; what it throws is shown, and the file can be sent again. `onPublished`: others can see the story.
   * `onQueued`: the file is the caller's from now on.
   */
  onReady: (file: PickedFile, onPublished: () => void, onQueued: () => void) => Promise<unknown>;
  /** What would be sent now; nothing while no picture or video is looked at. */
  onDraft?: ((file: PickedFile | undefined) => void) | undefined;
};

export type StoryCapture = ReturnType<typeof useStoryCapture>;

/** The camera for stories: one after the other, each with its words. */
export function useStoryCapture(host: StoryHost) {
  const { count, quality, qualityError, onDraft } = host;
  const [caption, setCaption] = useState('');
  const [isHd, setHd] = useState(false);
  const [isPublished, setPublished] = useState(false);
  const capture = useCapture({
    story: true,
    onClose: host.onClose,
    onBegin: () => setPublished(false),
    onDiscard: () => setCaption(''),
  });
  const { camera, isPreview, isCallBusy, fail } = capture;
  const { file, facing } = camera;
  const uri = file?.uri;
  const isFull = count >= MOST_STORIES;
  useBegunWords(isPreview ? caption : '');
  useLeftWords(isPreview, words => setCaption(now => [now, words].filter(Boolean).join('\n')));

  // biome-ignore lint/correctness/useExhaustiveDependencies: the choice was made for the one before
  useEffect(() => setHd(false), [uri]);
  const chosen = (): PickedFile | undefined =>
    file && { ...file, originalMedia: isHd, originalPhoto: isHd && file.kind === 'image' };
  const tellDraft = useSteadyHandler((isThere: boolean) => onDraft?.(isThere ? chosen() : undefined));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them makes it another draft
  useEffect(() => {
    tellDraft(isPreview);
    return () => tellDraft(false);
  }, [isPreview, uri, isHd, quality?.revision, tellDraft]);

  return {
    capture,
    caption,
    setCaption: (text: string) => (text.length > MESSAGE_TEXT_LIMIT ? fail(MESSAGE_TOO_LONG) : setCaption(text)),
    isHd,
    toggleHd: () => setHd(!isHd),
    isPublished,
    isFull,
    setMode: (next: CameraMode) => camera.reconfigure(next, facing),
    pick: () => capture.run(() => pickInstead(capture)),
    async send() {
      if (!quality) return fail(qualityError || 'Не удалось загрузить качество историй. Повторите попытку.');
      const sent = chosen();
      if (!sent || isCallBusy || isFull) return;
      await capture.handOver(
        (hold, isCurrent) => host.onReady({ ...sent, caption }, () => isCurrent() && setPublished(true), hold),
        () => {
          setCaption('');
          camera.start();
        },
      );
    },
  };
}
