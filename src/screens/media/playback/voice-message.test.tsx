/*
 * Checks when the play button of a voice message can be pressed: not before its recording is
 * loaded, and not while the user records. The tests render the real player with a source that
 * answers from memory and find the buttons by their Russian names, so the language has to be set
 * before rendering.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { outage } from '@/basics/outage';
import { applyLanguage } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { network } from '@/platform/network-state.memory';
import type { ChatMediaSource } from '../resource/media-source';
import { VoiceMessagePlayer } from './voice-message';
import { ConversationVoicePlaybackProvider } from './voice-provider';

/**
 * The duration is in milliseconds, so this recording lasts ten seconds.
 */
const voice = { mime: 'audio/mp4', duration: 10_000, bytes: 3 };
const message = { id: '1', from: 'peer', time: 1, status: 'delivered', text: '', voice } as AnyMessage;
/**
 * Looks the button up anew on every call, and throws if it is called something else by then, such
 * as a pause button.
 */
const play = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Воспроизвести' });

afterEach(cleanup);

test('a recording that the network has cut off comes once it is back', async () => {
  applyLanguage('ru');
  // The source reads this on each call, so changing it lets the next attempt succeed.
  let isCut = true;
  const source = {
    async voiceData() {
      if (isCut) throw outage(new Error('Нет связи.'));
      return { ...voice, base64: 'AQID' };
    },
  } as unknown as ChatMediaSource;
  render(<VoiceMessagePlayer message={message} peerKey="b" mediaSource={source} />);
  await screen.findByRole('button', { name: 'Повторить' });
  // The retry button above proves that the loading has failed, not that it is still running.
  expect(play().disabled).toBe(true);
  isCut = false;
  // The device tells of its network again and again: the player may not listen yet when the button is there.
  await expect
    .poll(async () => {
      await act(async () => network.change({ connected: true, type: 'wifi' }));
      return play().disabled;
    })
    .toBe(false);
});

test('nothing offers to be heard as long as the user has a recording of their own in hand', async () => {
  applyLanguage('ru');
  const source = { voiceData: async () => ({ ...voice, base64: 'AQID' }) } as unknown as ChatMediaSource;
  const chat = (isRecording: boolean) => (
    <ConversationVoicePlaybackProvider messages={[message]} enabled={!isRecording} isRecording={isRecording}>
      <VoiceMessagePlayer message={message} peerKey="b" mediaSource={source} />
    </ConversationVoicePlaybackProvider>
  );
  const { rerender } = render(chat(false));
  // Without this wait, the last check would also pass for a recording that had never loaded.
  await waitFor(() => expect(play().disabled).toBe(false));
  rerender(chat(true));
  // Needs no waiting: the provider's new value reaches the player within the same rerender.
  expect(play().disabled).toBe(true);
});
