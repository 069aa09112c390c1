/*
 * Checks the output control against fake devices: how a list is read, that presses don't overlap,
 * and that late answers are dropped. `outputs` builds the lists, and the fakes answer with them in
 * place of a phone.
 */
import { expect, test, vi } from 'vitest';
import type { CallAudioOutputs } from '@/native/android-runtime';
import { createOutputControl, isSwitchable, sidesOf } from './output-control';

const receiver = { id: 'receiver', kind: 'receiver' };
const speaker = { id: 'speaker', kind: 'speaker' };
const outputs = (selected: string, more: Partial<CallAudioOutputs> = {}): CallAudioOutputs => ({
  supported: true,
  selected,
  devices: [receiver, speaker],
  ...more,
});

// In the second row nothing is selected, so the device `default` counts as current: the speaker is
// on, yet there is no receiver to switch to.
test.each<[CallAudioOutputs, canSwitch: boolean, isSpeakerOn: boolean]>([
  [outputs('speaker'), true, true],
  [outputs('', { devices: [{ id: 'default', kind: 'speaker' }] }), false, true],
  [outputs('receiver', { supported: false }), false, false],
])('%j', (list, canSwitch, isSpeakerOn) => {
  expect([isSwitchable(list), sidesOf(list).isSpeakerOn]).toEqual([canSwitch, isSpeakerOn]);
});

test('the speaker goes on and off, one press at a time, and a failure shows what really is', async () => {
  // The fake device's own memory, which the reading after a failure must report.
  let selected = 'receiver';
  const selectAudioOutput = vi.fn(async (id: string) => {
    selected = id;
    return outputs(id);
  });
  const control = createOutputControl({ audioOutputs: async () => outputs(selected), selectAudioOutput });
  await control.read();
  // The second press comes while the first is still busy and is dropped, hence a single call.
  await Promise.all([control.toggleSpeaker(), control.toggleSpeaker()]);
  expect(selectAudioOutput.mock.calls).toEqual([['speaker']]);
  // The rejection replaces the fake's body once, so `selected` stays `speaker` and the list read
  // afterwards says so.
  selectAudioOutput.mockRejectedValueOnce(new Error('Звук занят'));
  await control.toggleSpeaker();
  expect(control.snapshot()).toEqual({ list: outputs('speaker'), isBusy: false, message: 'Звук занят' });
});

test('a quiet look that a switch has overtaken changes nothing', async () => {
  // Keeps the resolvers, so that the test decides when a look is answered.
  const answers: ((list: CallAudioOutputs) => void)[] = [];
  const control = createOutputControl({
    audioOutputs: () => new Promise(resolve => answers.push(resolve)),
    selectAudioOutput: async id => outputs(id),
  });
  const look = control.refresh();
  await control.select('speaker');
  // The look began before the switch was counted as a step, so its late `receiver` must not
  // replace `speaker`.
  answers[0]!(outputs('receiver'));
  await look;
  expect(control.snapshot().list?.selected).toBe('speaker');
});
