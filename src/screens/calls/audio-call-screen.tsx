/*
 * Draws a voice call from one snapshot of it: whom it is with, how it stands and the buttons that
 * fit. The screen and `hintsOf` ask `busyCall` before they look at the phase, so a call that is
 * over gets its own hint and `AfterCall` whatever phase it still holds. Otherwise `hintsOf` and
 * `controlsOf` choose by phase. Presses leave through `actions` or through the call's own `calls`,
 * and what they change comes back as new props. The session is the key of the parts that belong to
 * one call, so another call starts them afresh.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { callRouteLabel } from '@/calls/state/call-labels';
import { busyCall, liveCall } from '@/calls/state/call-state';
import { t } from '@/core/i18n/language';
import { useInsets, useWindowSize } from '@/platform/window-frame';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { CallBackdrop } from './call-backdrop';
import { useCallDuration } from './call-duration';
import { callColors, callTexts } from './call-look';
import { CallPerson } from './call-person';
import { SpeakerButton } from './controls/audio-output';
import {
  AfterCall,
  AnswerButtons,
  HangupButton,
  isMicrophoneLost,
  MicButton,
  RecoverMicrophone,
  WaitingButtons,
} from './controls/call-buttons';
import { ChatLink } from './controls/chat-link';
import { MinimizeButton } from './controls/round-button';
import { CallVoiceQuality } from './quality/call-voice-quality';
import { type CallScreenProps, callStatus, type ShownCall } from './shown-call';

/** In a window lower than this, all buttons of a talk stand in one row: the words need the room. */
const LOW = 720;

/** A call without pictures, over the whole window. */
export function AudioCallScreen({ call, error, actions }: CallScreenProps) {
  const insets = useInsets();
  const { phase, session, contact, quality } = call;
  // Takes precedence over the phase: it hides the minimize button and puts `AfterCall` in the
  // place of the controls.
  const isOver = busyCall(call);
  const hints = hintsOf(call);
  const { width, height } = useWindowSize();
  // A square window counts as upright. A window of 800 by 360 is both wide and low: the buttons
  // stand beside the words, and hanging up joins the speaker's row because 360 is below `LOW`.
  const isWide = width > height;
  return (
    <View aria-modal style={[styles.screen, { paddingTop: insets.top, paddingBottom: insets.bottom }]}>
      <CallBackdrop />
      <View style={styles.top}>
        {phase !== 'incoming' && !isOver && <MinimizeButton label={t('Свернуть')} onPress={actions.minimize} />}
      </View>
      <View style={[styles.body, isWide && styles.wide]}>
        <CallPerson contact={contact}>
          <SectionText style={callTexts.small}>{t('RUVI · голосовой звонок')}</SectionText>
          <SectionText accessibilityRole="header" numberOfLines={2} style={callTexts.name}>
            {contact.name}
          </SectionText>
          {phase === 'active' && <CallDurationText call={call} />}
          <SectionText accessibilityLiveRegion="polite" style={callTexts.status}>
            {callStatus(call)}
          </SectionText>
          {liveCall(call) && <SectionText style={callTexts.small}>{callRouteLabel(call)}</SectionText>}
          {hints.map(hint => (
            <SectionText key={hint} style={callTexts.notice}>
              {t(hint)}
            </SectionText>
          ))}
          {error !== '' && (
            <TransientNotice accessibilityRole="alert" style={g.error}>
              {error}
            </TransientNotice>
          )}
          {liveCall(call) && phase !== 'incoming' && <CallVoiceQuality key={session} state={quality} />}
        </CallPerson>
        <View style={[styles.bottom, isWide && styles.side]}>
          {isOver ? <AfterCall actions={actions} style={styles.after} /> : controlsOf(call, actions, height < LOW)}
        </View>
      </View>
    </View>
  );
}

/** What one should know of the call as it stands now. */
function hintsOf(call: ShownCall): string[] {
  // The results are Russian texts not yet translated: the screen passes each through `t` and also
  // takes it as the React key, so no two hints of one list may be equal.
  const { phase, peerMicrophone, peerBackground } = call;
  if (busyCall(call)) return ['Можно попробовать ещё раз позже.'];
  if (phase === 'calling') return ['Ожидаем, когда приложение собеседника получит вызов.'];
  if (phase === 'ringing') return ['Вызов доставлен. Ждём ответа.'];
  // An incoming call gets no hints, nor does a phase that isn't named here.
  if (phase !== 'active') return [];
  // From here on several hints can hold at once, while the earlier phases give exactly one. With
  // the microphone lost and the contact muted the list has two, the user's own trouble first.
  const hints = [];
  if (isMicrophoneLost(call)) {
    hints.push('Собеседник сейчас может вас не слышать. Оставьте приложение открытым и восстановите микрофон.');
  }
  if (peerMicrophone === 'muted') hints.push('Собеседник выключил микрофон.');
  if (peerBackground) {
    hints.push('Собеседник свернул приложение или заблокировал экран. Его микрофон может приостановиться.');
  }
  return hints;
}

/**
 * The screen calls this just for a call that isn't over, so that case isn't tested here.
 */
function controlsOf(call: ShownCall, actions: CallScreenProps['actions'], isLow: boolean): ReactNode {
  const { phase, session, calls, localMuted } = call;
  if (phase === 'incoming') return <AnswerButtons actions={actions} />;
  // Whatever is neither incoming nor active counts as waiting for an answer. A new phase would get
  // the cancel button too unless it is handled before this line.
  if (phase !== 'active') return <WaitingButtons call={call} actions={actions} />;
  // The caption tells how the microphone is now, while the label inside `MicButton` tells what a
  // press will do. A missing `localMuted` reads as a microphone that is on.
  const mic = <MicButton call={call} caption={t(localMuted ? 'Выключен' : 'Микрофон')} />;
  return (
    <>
      <View style={styles.ways}>
        {isMicrophoneLost(call) && <RecoverMicrophone call={call} actions={actions} />}
        <ChatLink onPress={actions.openChat} />
      </View>
      <SpeakerButton
        key={session}
        calls={calls}
        leading={mic}
        trailing={isLow && <HangupButton actions={actions} />}
        gap={isLow ? 8 : undefined}
      />
      {!isLow && <HangupButton actions={actions} />}
    </>
  );
}

/** It alone is drawn every second. */
function CallDurationText({ call }: { call: ShownCall }) {
  // `useCallDuration` redraws the component that calls it. Called in `AudioCallScreen`, it would
  // redraw the hints and buttons each second as well.
  return <SectionText style={styles.duration}>{useCallDuration(call)}</SectionText>;
}

/**
 * `tabular-nums` gives the digits one width, so the centred time doesn't shift as it counts.
 * `minHeight: 0` lets the body shrink below its content, and the words then scroll inside
 * `CallPerson`. `side` drops the upper padding of `bottom`, since beside the words the buttons are
 * centred in height.
 */
const styles = StyleSheet.create({
  screen: { flex: 1, backgroundColor: callColors.scene },
  top: { height: 52, alignItems: 'flex-start', paddingTop: uiSize(8), paddingHorizontal: uiSize(12) },
  body: { flex: 1, minHeight: 0 },
  wide: { flexDirection: 'row' },
  duration: {
    fontSize: uiSize(26),
    lineHeight: uiSize(33),
    fontVariant: ['tabular-nums'],
    color: callColors.ink,
  },
  bottom: { alignItems: 'center', gap: uiSize(18), paddingTop: uiSize(10), paddingBottom: uiSize(34) },
  side: { flex: 1, justifyContent: 'center', paddingTop: 0, paddingBottom: uiSize(10) },
  ways: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center', gap: uiSize(10) },
  after: { paddingHorizontal: uiSize(24) },
});
