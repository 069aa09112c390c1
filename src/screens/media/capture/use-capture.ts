import { useEffect, useRef, useState } from 'react';
import { liveCall } from '@/calls/state/call-state';
import { discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import { FILE_MAX_BYTES } from '@/core/formats/attachment';
import { attachmentSizeError } from '@/core/formats/attachment-limits';
import { failureText } from '@/core/i18n/failure-text';
import { MESSAGE_TEXT_LIMIT, MESSAGE_TOO_LONG } from '@/model/messages/message-records';
import type { StoryQuality } from '@/net/api/records/story-quality';
import { keyboard } from '@/platform/keyboard';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { useAskingClose } from '@/ui/kit/windows/ask-to-discard';
import { useBegunWords, useLeftWords } from '@/ui/kit/windows/unsent-words';
import { pickNativeGallery } from '../picking/gallery';
import type { CameraMode } from './camera-control';
import { useNativeCamera } from './use-camera';

/** Within 24 hours. */
export const MOST_STORIES = 15;

export type CaptureHost = {
  /** For a story, in place of a round video message. */
  story: boolean;
  /** How many stories the user has now. */
  count: number;
  /** Undefined while it's being loaded. */
  quality: StoryQuality | undefined;
  qualityError: string;
  onClose: () => void;
  /**
   * Gets what was taken; what it throws is shown, and the file can be sent again. A story calls `onPublished` once
   * others can see it. `onQueued`: the file is the caller's from now on.
   */
  onReady: (file: PickedFile, onPublished: () => void, onQueued: () => void) => Promise<unknown>;
  /** What would be sent now; nothing while no picture or video is looked at. */
  onDraft?: ((file: PickedFile | undefined) => void) | undefined;
  onView?: (() => void) | undefined;
};

/** What people do with the camera screen, one thing at a time. */
export function useCapture(host: CaptureHost) {
  const { story, count, quality, qualityError, onDraft } = host;
  const isCallBusy = useHub(
    hub => !!hub && (!!hub.upgrading || [...hub.dialogs.values()].some(({ call }) => liveCall(call))),
  );
  const messenger = useMessengerSource();
  const camera = useNativeCamera(isCallBusy, story ? 'back' : 'front', story);
  const { phase, file, mode, facing } = camera;
  const [isBusy, setBusy] = useState(false);
  const isRunning = useRef(false);
  const [caption, setCaption] = useState('');
  /** Why something couldn't be taken over or sent, in Russian. */
  const [failure, fail] = usePassingText();
  const [isHd, setHd] = useState(false);
  const [isPublished, setPublished] = useState(false);
  /** Rises with every new picture or video. */
  const draft = useRef(0);
  const isShown = useShown();

  const beginDraft = () => {
    draft.current++;
    setPublished(false);
  };
  const isPreview = phase === 'preview';
  const uri = file?.uri;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the choice was made for the one before
  useEffect(() => {
    setHd(false);
    fail('');
    if (uri) beginDraft();
  }, [uri]);

  const chosen = (): PickedFile | undefined =>
    file && { ...file, originalMedia: isHd, originalPhoto: isHd && file.kind === 'image' };
  const tellDraft = useSteadyHandler((isThere: boolean) => onDraft?.(isThere ? chosen() : undefined));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them makes it another draft
  useEffect(() => {
    tellDraft(isPreview);
    return () => tellDraft(false);
  }, [isPreview, uri, isHd, quality?.revision, tellDraft]);

  /** Runs `work` with everything else disabled. */
  const run = async (work: () => Promise<void>) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    try {
      await work();
    } finally {
      isRunning.current = false;
      if (isShown.current) setBusy(false);
    }
  };
  useBegunWords(isPreview ? caption : '');
  useLeftWords(story && isPreview, words => setCaption(now => [now, words].filter(Boolean).join('\n')));
  const isRecording = phase === 'recording' || phase === 'finishing';
  const isLocked = isBusy || isRecording;
  const isSwitchable =
    !isLocked && !isCallBusy && (isPreview || phase === 'error' || (phase === 'ready' && camera.ready));
  const isFull = story && count >= MOST_STORIES;

  const send = () =>
    run(async () => {
      if (story && !quality) {
        fail(qualityError || 'Не удалось загрузить качество историй. Повторите попытку.');
        return;
      }
      const sent = chosen();
      if (!sent || isCallBusy || isFull) return;
      const [own, { hub }] = [draft.current, messenger.current()];
      const isOwn = () => isShown.current && own === draft.current && messenger.current().hub === hub;
      let isTaken = false;
      const hold = () => {
        if (isTaken || !isOwn()) return;
        isTaken = true;
        camera.take();
      };
      try {
        const ready = { ...sent, caption, ...(!story && { roundVideo: true }) };
        await host.onReady(ready, () => isOwn() && setPublished(true), hold);
      } catch (error) {
        if (!isTaken && isOwn()) fail(failureText(error));
        return;
      }
      if (!isOwn()) return;
      hold();
      if (!story) return host.onClose();
      setCaption('');
      camera.start();
    });

  /** Gives up what was taken. Beside a call the camera comes back once that is over. */
  const discard = () => {
    keyboard.dismiss();
    beginDraft();
    setCaption('');
    camera.start();
  };
  /** From a story's picture to the camera, and from there to what was open before. */
  const close = () => {
    if (isBusy) return;
    if (story && isPreview) discard();
    else host.onClose();
  };
  const askAndClose = useAskingClose(isPreview || isRecording, close);

  return {
    camera,
    caption,
    isBusy,
    isCallBusy,
    isHd,
    isPublished,
    isPreview,
    isLocked,
    isSwitchable,
    isFull,
    send,
    /** In Russian. */
    error: camera.error || failure,
    setCaption: (text: string) => (text.length > MESSAGE_TEXT_LIMIT ? fail(MESSAGE_TOO_LONG) : setCaption(text)),
    toggleHd: () => setHd(!isHd),
    shoot() {
      if (phase === 'recording') return camera.finish();
      if (story) beginDraft();
      void camera.capture();
    },
    setMode: (next: CameraMode) => camera.reconfigure(next, facing),
    turn: () => camera.reconfigure(mode, facing === 'front' ? 'back' : 'front'),
    reset(): void {
      if (!isBusy && !isCallBusy) discard();
    },
    close,
    /** For the device's “back”: a thumb at the edge of the screen is enough for that. */
    goBack: isBusy ? close : askAndClose,
    pick: () =>
      run(async () => {
        const endSystemUi = camera.beginSystemUi();
        const hadPreview = isPreview;
        if (!hadPreview) camera.release();
        try {
          const [picked] = await pickNativeGallery({ limit: 1 });
          if (!picked) {
            if (isShown.current && !hadPreview) camera.start();
            return;
          }
          const isTooLarge = picked.size > FILE_MAX_BYTES;
          if (!isShown.current || isTooLarge || picked.kind === 'file') {
            await discardPicked(picked.uri);
            if (!isShown.current) return;
            throw new Error(
              isTooLarge ? attachmentSizeError(picked.kind, true) : 'Неподдерживаемый формат фотографии.',
            );
          }
          beginDraft();
          camera.accept(picked);
        } catch (error) {
          if (!isShown.current) return;
          if (!hadPreview) camera.start();
          fail(failureText(error));
        } finally {
          endSystemUi();
        }
      }),
  };
}
