/*
 * Plays two films beside one call, using players in memory and fake timers. It follows who holds
 * the muted microphone: starting the second film takes it over from the first, and only the end of
 * the second gives it back.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { applyLanguage } from '@/core/i18n/language';
import { videos } from '@/platform/video-player.memory';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { EnvelopeMediaPlayer } from './media-player';

applyLanguage('ru');
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('whoever goes on to another film beside a call hears it, and is heard again after it', () => {
  vi.useFakeTimers();
  const call = { phase: 'active', session: 'one', localMuted: false };
  // Stands for the conversation's mute: it replaces the current call with a changed copy and tells
  // the source, so the players see `localMuted` change.
  const mute = (localMuted: boolean) => {
    hub.calls.current = { ...hub.calls.current, localMuted };
    messenger.change();
  };
  const dialogs = new Map([['anna', { conversation: { calls: { mute } } }]]);
  const hub = { calls: { isCalling: true, active: 'anna', current: call }, dialogs };
  const messenger = createMessengerSource({ hub: hub as unknown as Messenger });
  const films = ['lake', 'sea'].map(name => ({ name, mime: 'video/mp4', kind: 'video', uri: name, bytes: 9 }) as const);
  render(
    <MessengerProvider value={messenger}>
      {films.map(film => (
        <EnvelopeMediaPlayer key={film.uri} item={film} caller="anna" />
      ))}
    </MessengerProvider>,
  );
  act(() => {
    for (const video of videos) video.tell({ isReady: true, duration: 60 });
  });
  // Five seconds are well beyond the 1000 ms a player waits before it gives the microphone back.
  const wait = () => act(() => void vi.advanceTimersByTime(5000));
  const sounds = screen.getAllByRole('button', { name: 'Включить звук' });
  for (const sound of sounds) fireEvent.click(sound);
  wait();
  // The first film's wait is over by now, yet the microphone stays off, as the second film is
  // still heard.
  expect(videos.map(video => video.status().isPlaying)).toEqual([false, true]);
  expect(hub.calls.current.localMuted).toBe(true);
  act(() => videos[1]!.tell({ isPlaying: false, hasEnded: true }));
  wait();
  expect(hub.calls.current.localMuted).toBe(false);
});
