import { act, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { outage } from '@/basics/outage';
import { applyLanguage } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { network } from '@/platform/network-state.memory';
import type { ChatMediaSource } from '../resource/media-source';
import { VoiceMessagePlayer } from './voice-message';

test('a recording that the network has cut off comes once it is back', async () => {
  applyLanguage('ru');
  const voice = { mime: 'audio/mp4', duration: 10_000, bytes: 3 };
  let isCut = true;
  const source = {
    async voiceData() {
      if (isCut) throw outage(new Error('Нет связи.'));
      return { ...voice, base64: 'AQID' };
    },
  } as unknown as ChatMediaSource;
  const message = { id: '1', from: 'peer', time: 1, status: 'delivered', text: '', voice } as AnyMessage;
  render(<VoiceMessagePlayer message={message} peerKey="b" mediaSource={source} />);
  const play = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Воспроизвести' });
  await screen.findByRole('button', { name: 'Повторить' });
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
