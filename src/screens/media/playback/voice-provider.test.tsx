/*
 * Shows that the sound belongs to the chat and not to the row that started it. The row may go and
 * come back while its message plays on, but the player must be gone once the message leaves the
 * list or the provider is unmounted.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { VoiceMessage } from '@/core/formats/voice-message';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { voicePlayers } from '@/platform/voice-player.memory';
import { ConversationVoicePlaybackProvider, useConversationVoicePlayback } from './voice-provider';

const voice: VoiceMessage = { mime: 'audio/mp4', duration: 10_000, bytes: 3, base64: 'AQID' };
const source = { voiceData: async () => voice } as unknown as MediaSource;
const message = { id: '1', from: 'peer' as const, voice };
const target = { source, peerKey: 'b', message };

/**
 * Its text tells the state, so finding "Pause" means that the snapshot says playing.
 */
function Row() {
  const { playback, snapshot } = useConversationVoicePlayback(target);
  return (
    <button type="button" onClick={() => playback.toggle(target)}>
      {snapshot.playing ? 'Pause' : 'Play'}
    </button>
  );
}

function Chat({ isRowShown = true, messages = [message] }) {
  return (
    <ConversationVoicePlaybackProvider messages={messages} enabled>
      {isRowShown && <Row />}
    </ConversationVoicePlaybackProvider>
  );
}

test('a message is heard while it is scrolled away, until it is deleted or the chat is left', async () => {
  const { rerender, unmount } = render(<Chat />);
  const play = async () => {
    await act(async () => screen.getByText('Play').click());
    await screen.findByText('Pause');
  };
  await play();
  rerender(<Chat isRowShown={false} />);
  // The array must match in length too: exactly one player, still running.
  expect(voicePlayers).toMatchObject([{ isPlaying: true }]);
  rerender(<Chat />);
  // This is a check in itself, as it throws unless the new row finds its message playing.
  screen.getByText('Pause');
  // The row stays, but its message is no longer in the list, so the provider doesn't allow it and
  // stops it after rendering.
  rerender(<Chat messages={[]} />);
  expect(voicePlayers).toEqual([]);
  rerender(<Chat />);
  await play();
  unmount();
  expect(voicePlayers).toEqual([]);
});
