import { createListeners } from '@/basics/listeners';
import { classifyPicked, discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import { ORDINARY_FILE_MAX_BYTES, ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import { failureText } from '@/core/i18n/failure-text';
import { temporaryFileBytes } from '@/core/storage/cache/file-size';
import { canEncodeVideos } from '@/native/media-module';
import { appState } from '@/platform/app-state';
import type { CameraHandle } from '@/platform/camera-view';
import { requestPermission } from '@/platform/request-permission';
import { suppressNativeAlerts } from '@/ui/sounds/alert-gate';
import { acquireRecordingAudio } from '../recording/recording-guards';
import { beginFilm, type Film, LONGEST_FILM_MS } from './film';

const SHORTEST_VIDEO_MS = 1000;

const CALLING = 'Завершите звонок перед записью видеосообщения.';
const REFUSED = 'Разрешите доступ к камере и микрофону для видеосообщения.';
const LEFT = 'Запись остановлена при сворачивании приложения. Запишите сообщение заново.';
const OTHER_SOUND = 'Запись остановлена другим звуком или звонком. Запишите сообщение заново.';
const NOTHING = 'Не удалось записать видео. Попробуйте ещё раз.';
const TOO_SHORT = 'Запишите видео длительностью хотя бы одну секунду.';

export type CameraMode = 'video' | 'photo';
export type CameraFacing = 'front' | 'back';

export type CameraState = {
  readonly phase: 'loading' | 'ready' | 'recording' | 'finishing' | 'preview' | 'error';
  /** In Russian. */
  readonly error: string;
  /** The camera may be seen: it is allowed, and the app in front. */
  readonly active: boolean;
  readonly mode: CameraMode;
  readonly facing: CameraFacing;
  /** What was taken, in the phase "preview". */
  readonly file: PickedFile | undefined;
  /** The view of this session shows a picture. */
  readonly ready: boolean;
  /** Milliseconds that were recorded. */
  readonly elapsed: number;
  /** Another number, another view. */
  readonly session: number;
};

type CameraHost = { isCallBusy: boolean; camera: CameraHandle | null };

export type CameraControl = {
  /** Begins with the camera that was asked for. Gives back what ends it for good. */
  open(): () => void;
  state(): CameraState;
  watch(listener: () => void): () => void;
  /** Begins afresh, without what was taken. */
  start(mode?: CameraMode, facing?: CameraFacing): void;
  /** The same, if nothing is under way. */
  reconfigure(mode: CameraMode, facing: CameraFacing): void;
  markReady(session: number): void;
  markMountError(session: number, text: string): void;
  /** Takes a photo, or begins a video. */
  capture(): Promise<void>;
  finish(): void;
  /** Shows a file as if it had been taken. It is deleted unless somebody takes it over. */
  accept(file: PickedFile): void;
  /** The file is the caller's from now on. It is still shown. */
  take(): void;
  release(): void;
  /** A dialog of the system covers the camera, until the function that this gives back is called. */
  beginSystemUi(): () => void;
  /** A call has begun, or is over. */
  followCall(isBusy: boolean): void;
};

/** The camera comes back by itself, with this text. */
type Comeback = { readonly error: string };

/** The camera of one screen. It gives way to other sounds, and as long as there is a call or the app is left. */
export function createCameraControl(host: () => CameraHost, facing: CameraFacing, isStory: boolean): CameraControl {
  const changes = createListeners();
  let state: CameraState = {
    phase: 'loading',
    error: '',
    active: false,
    mode: 'video',
    facing,
    file: undefined,
    ready: false,
    elapsed: 0,
    session: 0,
  };
  let isOpen = false;
  let isCapturing = false;
  /** Nobody has taken the file over. */
  let ownsFile = false;
  let isStarting = false;
  /** Waits for the end of a call, or for the app. */
  let comeback: Comeback | undefined;
  let systemDialogs = 0;
  let film: Film | undefined;
  /** Why a video ended early, for those who get nothing of it. */
  let interruption: { error: string; afterwards: Comeback | undefined } | undefined;

  const change = (news: Partial<CameraState>) => {
    state = { ...state, ...news };
    changes.notify();
  };
  const isCurrent = (session: number) => isOpen && session === state.session;
  const isInFront = () => appState.current === 'active';

  /** Whatever is still under way has no effect any more. */
  function release(): void {
    comeback = undefined;
    interruption = undefined;
    isCapturing = false;
    isStarting = false;
    host().camera?.stopRecording();
    endFilm();
    change({ session: state.session + 1, active: false, ready: false });
  }

  function endFilm(): void {
    film?.end();
    film = undefined;
  }

  function fail(error: string, afterwards?: Comeback): void {
    release();
    change({ phase: 'error', error });
    comeback = afterwards;
  }

  function discard(): void {
    if (state.file && ownsFile) void discardPicked(state.file.uri);
    change({ file: undefined });
  }

  async function begin(mode: CameraMode, facing: CameraFacing, error = ''): Promise<void> {
    release();
    discard();
    change({ mode, facing, elapsed: 0, error, phase: 'loading' });
    const { session } = state;
    isStarting = true;
    /** The question for one permission covers the app, which can't ask for the next one then. */
    let isUnasked = false;
    try {
      for (const device of mode === 'video' ? (['camera', 'microphone'] as const) : (['camera'] as const)) {
        if (host().isCallBusy) return giveWayToCall();
        const canAsk = isInFront();
        const isAllowed = await requestPermission(device);
        if (!isCurrent(session)) return;
        if (!isAllowed && canAsk) throw new Error(REFUSED);
        isUnasked ||= !isAllowed;
      }
      if (host().isCallBusy) return giveWayToCall();
      isStarting = false;
      if (isInFront() && !isUnasked) return change({ phase: 'ready', active: true });
      comeback = { error };
      resume();
    } catch (reason) {
      if (isCurrent(session)) fail(failureText(reason));
    }
  }

  function resume(): void {
    if (!isOpen || !comeback || isStarting || systemDialogs || host().isCallBusy || !isInFront()) return;
    void begin(state.mode, state.facing, comeback.error);
  }

  const isFilming = () => state.phase === 'recording' || (state.phase === 'finishing' && state.mode === 'video');

  /** What was filmed until then stays. */
  function interrupt(error: string, afterwards?: Comeback): void {
    if (isFilming()) {
      interruption ??= { error, afterwards };
      control.finish();
    } else if (state.phase !== 'preview' && state.phase !== 'error') fail(error, afterwards);
  }

  const giveWayToCall = () => interrupt(CALLING, { error: '' });

  function leave(): void {
    if (systemDialogs || isStarting) return;
    const { phase } = state;
    if (phase === 'recording' || phase === 'finishing') interrupt(LEFT, { error: LEFT });
    else if (phase === 'ready' || phase === 'loading') {
      release();
      change({ phase: 'loading' });
      comeback = { error: '' };
    }
  }

  async function takePhoto(camera: CameraHandle, session: number): Promise<void> {
    change({ phase: 'finishing' });
    const { uri, width, height } = await camera.takePicture(1);
    if (!isCurrent(session)) return discardPicked(uri);
    const name = `photo-${Date.now()}.jpg`;
    await show({ id: uri, uri, name, mime: 'image/jpeg', kind: 'image', size: 0, width, height }, session);
  }

  async function takeVideo(camera: CameraHandle, session: number): Promise<void> {
    const releaseAudio = await acquireRecordingAudio(() => isCurrent(session) && interrupt(OTHER_SOUND));
    if (!isCurrent(session) || host().isCallBusy || !isInFront()) return releaseAudio();
    const begun = beginFilm(releaseAudio, elapsed => change({ elapsed }));
    film = begun;
    change({ phase: 'recording', elapsed: 0 });
    // Only what is made smaller afterwards may be larger than what leaves.
    const bytes = isStory && canEncodeVideos() ? ORDINARY_VIDEO_MAX_BYTES : ORDINARY_FILE_MAX_BYTES;
    const uri = await camera.record({ seconds: LONGEST_FILM_MS / 1000, bytes });
    const lasted = begun.elapsed();
    if (!isCurrent(session)) return void (uri && discardPicked(uri));
    endFilm();
    if (!uri) throw new Error(NOTHING);
    if (lasted < SHORTEST_VIDEO_MS) {
      void discardPicked(uri);
      throw new Error(TOO_SHORT);
    }
    const name = `video-message-${Date.now()}${uri.slice(uri.lastIndexOf('.'))}`;
    await show({ id: uri, uri, name, ...classifyPicked(name), size: 0 }, session);
  }

  async function show(file: PickedFile, session: number): Promise<void> {
    const size = await temporaryFileBytes(file.uri);
    if (isCurrent(session)) control.accept({ ...file, size });
    else await discardPicked(file.uri);
  }

  const control: CameraControl = {
    open() {
      isOpen = true;
      const allowAlerts = suppressNativeAlerts();
      const unwatch = appState.watch(now => (now === 'active' ? resume() : leave()));
      control.start();
      return () => {
        release();
        discard();
        isOpen = false;
        unwatch();
        allowAlerts();
      };
    },
    state: () => state,
    watch: changes.add,
    start(mode = state.mode, facing = state.facing) {
      void begin(mode, facing);
    },
    reconfigure(mode, facing) {
      const { phase, ready } = state;
      const isIdle = !isCapturing && !isStarting && !systemDialogs && !host().isCallBusy && isInFront();
      // A photo needs no microphone: whoever allows none can still take one.
      const isThere = phase === 'preview' || phase === 'error' || (phase === 'ready' && ready);
      if (isOpen && isIdle && isThere) control.start(mode, facing);
    },
    markReady(session) {
      if (isCurrent(session)) change({ ready: true });
    },
    markMountError(session, text) {
      if (isCurrent(session)) fail(text);
    },
    async capture() {
      const { camera, isCallBusy } = host();
      const { phase, ready, mode, session } = state;
      if (!camera || !ready || phase !== 'ready' || isCapturing || isCallBusy || !isInFront()) return;
      isCapturing = true;
      change({ error: '' });
      try {
        await (mode === 'photo' ? takePhoto(camera, session) : takeVideo(camera, session));
      } catch (error) {
        if (!isCurrent(session)) return;
        fail(interruption?.error ?? failureText(error), interruption?.afterwards);
        resume();
      }
      if (isCurrent(session)) isCapturing = false;
    },
    finish() {
      if (state.phase !== 'recording') return;
      film?.stop();
      change({ phase: 'finishing' });
      host().camera?.stopRecording();
    },
    accept(file) {
      discard();
      ownsFile = true;
      comeback = undefined;
      isCapturing = false;
      change({ file, phase: 'preview', error: '', active: false, ready: false });
    },
    take() {
      ownsFile = false;
    },
    release,
    beginSystemUi() {
      systemDialogs++;
      let isShown = true;
      return () => {
        if (!isShown) return;
        isShown = false;
        systemDialogs--;
        resume();
      };
    },
    followCall(isBusy) {
      if (isBusy) giveWayToCall();
      else resume();
    },
  };
  return control;
}
