import { type AudioRoute, androidRuntime, type CallAudioOutputs } from './android-runtime';

/** The failures of call audio that say what to do. When a failure holds several, the first of this order counts. */
const READABLE_FAILURES = [
  'Звук занят другим приложением. Завершите другой звонок и повторите попытку.',
  'Звук разговора приостановлен системой.',
  'Аудиоустройство недоступно. Проверьте подключение наушников и повторите попытку.',
  'Не удалось переключить звук. Повторите попытку.',
  'Не удалось запустить службу звонков. Повторите попытку.',
  'Откройте приложение, чтобы ответить на звонок.',
  'Дождитесь соединения со звуком собеседника.',
  'Вызов отменён.',
];

/** The readable failure inside `failure`, which comes from the phone's service in its own words, or else `fallback`. */
export function nativeCallFailure(
  failure: unknown,
  fallback = 'Не удалось включить звук звонка. Повторите попытку.',
): Error {
  const text = failure instanceof Error ? failure.message : typeof failure === 'string' ? failure : '';
  return new Error(READABLE_FAILURES.find(known => text.includes(known)) ?? fallback);
}

/** Runs an operation of the phone's service so that it can only fail with a text for the user. */
export async function nativeCallOperation<Result>(
  operation: () => Result | Promise<Result>,
  fallback?: string,
): Promise<Result> {
  try {
    return await operation();
  } catch (failure) {
    throw nativeCallFailure(failure, fallback);
  }
}

/**
 * The phone's audio: the sound of a call and its outputs, ringing, short alerts. The operations of a call fail with
 * texts for the user, the others as the phone's service does.
 */
export function androidAudio() {
  const runtime = androidRuntime();
  return {
    /** "changed": the audio devices, their route or the focus changed. */
    addListener: (event: 'changed', listener: () => void) => runtime.addListener(event, listener),
    appForeground: async (): Promise<boolean | undefined> => (await runtime.notificationStatus?.())?.appForeground,

    beginAudio: (preferred: AudioRoute) => nativeCallOperation(() => runtime.beginAudio(preferred)),
    endAudio: () => nativeCallOperation(() => runtime.endAudio()),
    outputs: (): Promise<CallAudioOutputs> => nativeCallOperation(() => runtime.outputs()),
    /** Gives back the outputs after the switch. */
    select: (id: string): Promise<CallAudioOutputs> =>
      nativeCallOperation(() => runtime.select(id), 'Не удалось переключить звук. Повторите попытку.'),

    /** `ringtone` is a file's address; without one the phone's service plays its own. */
    ring: async (kind: string, ringtone: string, sound: boolean, vibration: boolean, preferred: AudioRoute) =>
      runtime.ring(kind, ringtone, sound, vibration, preferred),
    stopRinging: async () => runtime.stopRinging(),
    /** The address of a ringtone that the phone itself holds under that id, or an empty text. */
    ringtoneUri: async (ringtone: string) => (await runtime.ringtoneUri?.(ringtone)) ?? '',

    playAlert: async (address: string) => runtime.playAlert(address),
    stopAlert: async () => runtime.stopAlert(),
    playSentAlert: async (address: string) => (await runtime.playSentAlert?.(address)) ?? false,
    /** True when the phone's service took the alert over; it may then play in the background. */
    playMessageAlert: async (address: string, kind: 'message' | 'sent') =>
      (await runtime.playMessageAlert?.(address, kind)) ?? false,
  };
}
