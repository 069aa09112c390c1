/** What the record button knows and does at the moment. */
export type ComposerAction = {
  /** Also while the microphone is still being opened. */
  isRecording: boolean;
  onStart: () => void;
  onStop: () => void;
  onCancel: () => void;
  onSend: () => void;
};

export type ComposerGesture = {
  /** A finger is on the button. */
  active(): boolean;
  /** The finger lands; `send` when there is a text to send. */
  begin(send: boolean): void;
  /** The finger slides away: the recording goes on without it. */
  detach(): void;
  release(inside: boolean): void;
  /** Also ends the recording. */
  cancel(): void;
  /** The finger counts no more, and the recording stays. */
  settle(): void;
};

/** Hold to record, slide away to go on without holding, press to pause. With a text the same button sends it. */
export function createComposerGesture(action: () => ComposerAction): ComposerGesture {
  let mode: 'mic' | 'send' | 'pause' | undefined;
  return {
    active: () => mode !== undefined,
    begin(send) {
      if (mode) return;
      const { isRecording, onStart, onStop } = action();
      mode = send ? 'send' : isRecording ? 'pause' : 'mic';
      if (mode === 'mic') onStart();
      if (mode === 'pause') onStop();
    },
    detach() {
      if (mode === 'mic') mode = undefined;
    },
    release(inside) {
      const ended = mode;
      mode = undefined;
      if (ended === 'mic') action().onStop();
      if (ended === 'send' && inside) action().onSend();
    },
    cancel() {
      const wasHeld = mode === 'mic';
      mode = undefined;
      if (wasHeld || action().isRecording) action().onCancel();
    },
    settle() {
      mode = undefined;
    },
  };
}
