import { createListeners } from '@/basics/listeners';
import { failureText } from '@/core/i18n/failure-text';
import type { CallAudioOutputs } from '@/native/android-runtime';

/** Where a call is heard now. `message` says in Russian what could not be done. */
export type OutputState = { readonly list?: CallAudioOutputs; readonly isBusy: boolean; readonly message: string };

type Outputs = {
  audioOutputs(): Promise<CallAudioOutputs>;
  selectAudioOutput(id: string): Promise<CallAudioOutputs>;
};
type Device = CallAudioOutputs['devices'][number];
type Sides = {
  speaker?: Device | undefined;
  receiver?: Device | undefined;
  isSpeakerOn: boolean;
  isReceiverOn: boolean;
};

const FAILED = 'Не удалось переключить звук.';
const ONE_WAY =
  'Браузер не предоставил переключение между динамиком и звуком у уха. Проверьте выбор звука на телефоне. Нажмите «Динамик», чтобы проверить снова.';

/** The loudspeaker and what one holds to the ear, where the device has them. */
export function sidesOf({ devices, selected }: CallAudioOutputs): Sides {
  const current = devices.find(({ id }) => id === (selected || 'default'));
  const speaker = devices.find(({ kind }) => kind === 'speaker');
  const receiver = devices.find(({ kind }) => kind === 'receiver');
  return {
    speaker,
    receiver,
    isSpeakerOn: speaker !== undefined && speaker === current,
    isReceiverOn: receiver !== undefined && receiver === current,
  };
}

export function isSwitchable(list: CallAudioOutputs | undefined): list is CallAudioOutputs {
  if (!list?.supported) return false;
  const { speaker, receiver } = sidesOf(list);
  return speaker !== undefined && receiver !== undefined;
}

export type OutputControl = ReturnType<typeof createOutputControl>;

/** Switches where a call is heard, one step at a time: what is asked for meanwhile is dropped. */
export function createOutputControl(calls: Outputs) {
  const listeners = createListeners();
  let state: OutputState = { isBusy: false, message: '' };
  let steps = 0;
  let isReading = false;

  const change = (next: Partial<OutputState>) => {
    state = { ...state, ...next };
    listeners.notify();
  };
  const outputs = () => calls.audioOutputs();

  async function run(
    step: () => Promise<CallAudioOutputs>,
    fallback?: () => Promise<CallAudioOutputs>,
  ): Promise<CallAudioOutputs | undefined> {
    if (state.isBusy) return undefined;
    steps++;
    change({ isBusy: true, message: '' });
    try {
      const list = await step();
      change({ list, isBusy: false });
      return list;
    } catch (failure) {
      const message = failureText(failure, FAILED);
      const list = await fallback?.().catch(() => undefined);
      change({ message, isBusy: false, ...(list && { list }) });
      return undefined;
    }
  }

  return {
    snapshot: () => state,
    watch: listeners.add,
    read: () => run(outputs),

    /** The same, without a word. What is as it was draws nothing. */
    async refresh(): Promise<void> {
      if (isReading || state.isBusy) return;
      isReading = true;
      const own = steps;
      const list = await outputs().catch(() => undefined);
      isReading = false;
      if (list && own === steps && JSON.stringify(list) !== JSON.stringify(state.list)) change({ list });
    },

    /** After a failure the list is read again: it shows what really is. */
    select: (id: string) => run(() => calls.selectAudioOutput(id), outputs),

    async toggleSpeaker(): Promise<void> {
      const list = isSwitchable(state.list) ? state.list : await run(outputs);
      if (!list) return;
      if (!isSwitchable(list)) return change({ message: ONE_WAY });
      const { speaker, receiver } = sidesOf(list);
      const target = list.selected === speaker!.id ? receiver! : speaker!;
      const after = await run(() => calls.selectAudioOutput(target.id), outputs);
      if (after && !isSwitchable(after)) change({ message: ONE_WAY });
    },
  };
}
