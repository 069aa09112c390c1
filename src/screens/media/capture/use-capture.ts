import { useEffect, useRef, useState } from 'react';
import { liveCall } from '@/calls/state/call-state';
import { failureText } from '@/core/i18n/failure-text';
import { keyboard } from '@/platform/keyboard';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { useAskingClose } from '@/ui/kit/windows/ask-to-discard';
import { useNativeCamera } from './use-camera';

type CaptureOptions = {
  /** For a story, in place of a round video message. */
  story: boolean;
  onClose: () => void;
  /** Another picture or video takes the place of the last one. */
  onBegin?: () => void;
  /** What was taken is given up. */
  onDiscard?: () => void;
};

export type Capture = ReturnType<typeof useCapture>;

/** What people do with a camera and what it has taken, one thing at a time. */
export function useCapture({ story, onClose, onBegin, onDiscard }: CaptureOptions) {
  const isCallBusy = useHub(
    hub => !!hub && (!!hub.calls.upgrading || [...hub.dialogs.values()].some(({ call }) => liveCall(call))),
  );
  const messenger = useMessengerSource();
  const camera = useNativeCamera(isCallBusy, story ? 'back' : 'front', story);
  const { phase, file, mode, facing } = camera;
  const [isBusy, setBusy] = useState(false);
  const isRunning = useRef(false);
  /** Why something couldn't be taken over or sent, in Russian. */
  const [failure, fail] = usePassingText();
  /** Rises with every new picture or video. */
  const draft = useRef(0);
  const isShown = useShown();

  const begin = () => {
    draft.current++;
    onBegin?.();
  };
  const uri = file?.uri;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was said was about the one before
  useEffect(() => {
    fail('');
    if (uri) begin();
  }, [uri]);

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
  const isPreview = phase === 'preview';
  const isRecording = phase === 'recording' || phase === 'finishing';
  const isLocked = isBusy || isRecording;

  /** Gives up what was taken. Beside a call the camera comes back once that is over. */
  const discard = () => {
    keyboard.dismiss();
    begin();
    onDiscard?.();
    camera.start();
  };
  /** From a story's picture to the camera, and from there to what was open before. */
  const close = () => {
    if (isBusy) return;
    if (story && isPreview) discard();
    else onClose();
  };
  const askAndClose = useAskingClose(isPreview || isRecording, close);

  return {
    camera,
    isBusy,
    isCallBusy,
    isPreview,
    isLocked,
    isSwitchable: !isLocked && !isCallBusy && (isPreview || phase === 'error' || (phase === 'ready' && camera.ready)),
    /** In Russian. */
    error: camera.error || failure,
    fail,
    isShown,
    begin,
    run,
    shoot() {
      if (phase === 'recording') return camera.finish();
      if (story) begin();
      void camera.capture();
    },
    turn: () => camera.reconfigure(mode, facing === 'front' ? 'back' : 'front'),
    reset(): void {
      if (!isBusy && !isCallBusy) discard();
    },
    close,
    /** For the device's “back”: a thumb at the edge of the screen is enough for that. */
    goBack: isBusy ? close : askAndClose,
    /**
     * Hands over what was taken, and then calls `goOn`. With `hold` it is taken over earlier: before that, a failure of `give` is
     * shown, and people can try again. `isCurrent` tells whether they have begun nothing else since.
     */
    handOver: (give: (hold: () => void, isCurrent: () => boolean) => Promise<unknown>, goOn: () => void) =>
      run(async () => {
        const [own, { hub }] = [draft.current, messenger.current()];
        const isCurrent = () => isShown.current && own === draft.current && messenger.current().hub === hub;
        let isTaken = false;
        const hold = () => {
          if (isTaken || !isCurrent()) return;
          isTaken = true;
          camera.take();
        };
        try {
          await give(hold, isCurrent);
        } catch (error) {
          if (!isTaken && isCurrent()) fail(failureText(error));
          return;
        }
        if (!isCurrent()) return;
        hold();
        goOn();
      }),
  };
}
