/*
 * Shows the audio and video call screens in several phases without a running call. Each row of a
 * list overrides parts of one default call, and the row's video flag picks the screen that draws
 * it. The banner for returning to a call stands last. The actions handed to the screens do
 * nothing, so a pressed button leaves the sample call as it was.
 */
import { View } from 'react-native';
import type { CallState } from '@/calls/state/call-state';
import type { ConversationCalls } from '@/chat/personal/calls/conversation-calls';
import { t } from '@/core/i18n/language';
import { InsetsProvider, initialInsets, useWindowSize } from '@/platform/window-frame';
import { AudioCallScreen } from '@/screens/calls/audio-call-screen';
import type { CallActions, ShownCall } from '@/screens/calls/shown-call';
import { CallReturnBanner } from '@/screens/calls/small/return-banner';
import { VideoCallView } from '@/screens/calls/video-call-view';
import type { GalleryEntry } from '../entries';

const outputs = {
  supported: true,
  selected: 'receiver',
  devices: [
    { id: 'receiver', kind: 'receiver' },
    { id: 'speaker', kind: 'speaker' },
  ],
};
const nothing = () => {};
const actions: CallActions = {
  act: nothing,
  accept: nothing,
  hangup: nothing,
  callAgain: nothing,
  minimize: nothing,
  openChat: nothing,
  dismiss: nothing,
};

/**
 * The row is spread last and wins over the defaults, as `ended` does over `active`. The start lies
 * 754 seconds back, so a timer counted from it begins at 12:34. Behind the cast `calls` has just
 * two members: a screen that needs another must get it here.
 */
function sample(state: Partial<CallState>): ShownCall {
  return {
    phase: 'active',
    session: 'a',
    voice: true,
    startedAt: Date.now() - 754_000,
    route: 'direct',
    contact: { publicKey: 'a', name: 'Wilhelmina von Hohenberg-Sonnenfeld', mode: 'vps-relay', favorite: false },
    calls: { audioOutputs: async () => outputs, mute: nothing } as unknown as ConversationCalls,
    audioBlocked: false,
    isRecovering: false,
    ...state,
  };
}

/**
 * `error` is no part of the call state and is split off before the rest reaches `sample`. That
 * rest, as JSON, is the React key, so two rows must differ in more than their error.
 */
const calls: readonly (Partial<CallState> & { error?: string })[] = [
  { phase: 'incoming' },
  { microphone: 'interrupted', peerBackground: true, peerMicrophone: 'muted' },
  { phase: 'ended', endReason: 'busy', reason: 'Абонент разговаривает' },
  { phase: 'incoming', video: true },
  { video: true, camera: 'interrupted', peerCamera: 'off', error: 'Сначала включите камеру.' },
  { phase: 'ended', video: true, endReason: 'declined', reason: 'Звонок отклонён' },
];

function CallScreens() {
  // A window 600 high gives 600, a taller one stops at 720.
  const height = Math.min(720, useWindowSize().height);
  return (
    <InsetsProvider initialMetrics={initialInsets}>
      {calls.map(({ error = '', ...state }) => {
        // Rows that leave `video` out get the audio screen.
        const CallScreen = state.video ? VideoCallView : AudioCallScreen;
        return (
          <View key={JSON.stringify(state)} style={{ height, marginBottom: 16 }}>
            <CallScreen call={sample(state)} error={t(error)} actions={actions} />
          </View>
        );
      })}
      <CallReturnBanner call={sample({ video: true, camera: 'on' })} onReturn={nothing} onHangup={nothing} />
    </InsetsProvider>
  );
}

export const entry: GalleryEntry = { title: 'Call screens', draw: () => <CallScreens /> };
