import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { callRouteLabel } from '@/calls/state/call-labels';
import { busyCall, liveCall } from '@/calls/state/call-state';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { useInsets } from '@/platform/window-frame';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { CallAvatar } from '@/ui/kit/people/call-avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { CallBackdrop } from './call-backdrop';
import { useCallDuration } from './call-duration';
import { callColors, callTexts } from './call-look';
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

/** A call without pictures, over the whole window. */
export function AudioCallScreen({ call, error, actions }: CallScreenProps) {
  useLanguage();
  const insets = useInsets();
  const { phase, session, contact, quality } = call;
  const isOver = busyCall(call);
  const hints = hintsOf(call);
  // What has to be read is more than a face then.
  const size = hints.length > 1 || error !== '' ? 100 : 168;
  return (
    <View aria-modal style={[styles.screen, { paddingTop: insets.top, paddingBottom: insets.bottom }]}>
      <CallBackdrop />
      <View style={styles.top}>
        {phase !== 'incoming' && !isOver && <MinimizeButton label={t('Свернуть')} onPress={actions.minimize} />}
      </View>
      <ScrollView contentContainerStyle={styles.middle} alwaysBounceVertical={false}>
        <SectionText style={callTexts.small}>{t('RUVI · голосовой звонок')}</SectionText>
        <CallAvatar name={contact.name} photo={contact.photo || contact.profilePhoto} size={size} halo={size * 1.24} />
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
      </ScrollView>
      <View style={styles.bottom}>
        {isOver ? <AfterCall actions={actions} style={styles.after} /> : controlsOf(call, actions)}
      </View>
    </View>
  );
}

/** What one should know of the call as it stands now. */
function hintsOf(call: ShownCall): string[] {
  const { phase, peerMicrophone, peerBackground } = call;
  if (busyCall(call)) return ['Можно попробовать ещё раз позже.'];
  if (phase === 'calling') return ['Ожидаем, когда приложение собеседника получит вызов.'];
  if (phase === 'ringing') return ['Вызов доставлен. Ждём ответа.'];
  if (phase !== 'active') return [];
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

function controlsOf(call: ShownCall, actions: CallScreenProps['actions']): ReactNode {
  const { phase, session, calls, localMuted } = call;
  if (phase === 'incoming') return <AnswerButtons actions={actions} />;
  if (phase !== 'active') return <WaitingButtons call={call} actions={actions} />;
  const mic = <MicButton call={call} caption={t(localMuted ? 'Выключен' : 'Микрофон')} />;
  return (
    <>
      <View style={styles.ways}>
        {isMicrophoneLost(call) && <RecoverMicrophone call={call} actions={actions} />}
        <ChatLink onPress={actions.openChat} />
      </View>
      <SpeakerButton key={session} calls={calls} leading={mic} />
      <HangupButton actions={actions} />
    </>
  );
}

/** It alone is drawn every second. */
function CallDurationText({ call }: { call: ShownCall }) {
  return <SectionText style={styles.duration}>{useCallDuration(call)}</SectionText>;
}

const styles = StyleSheet.create({
  screen: { flex: 1, backgroundColor: callColors.scene },
  top: { height: 52, alignItems: 'flex-start', paddingTop: uiSize(8), paddingHorizontal: uiSize(12) },
  middle: {
    flexGrow: 1,
    alignItems: 'center',
    justifyContent: 'center',
    alignSelf: 'center',
    width: '100%',
    maxWidth: uiSize(440),
    gap: uiSize(6),
    paddingHorizontal: uiSize(24),
    paddingBottom: uiSize(12),
  },
  duration: {
    fontSize: uiSize(26),
    lineHeight: uiSize(33),
    fontVariant: ['tabular-nums'],
    color: callColors.ink,
  },
  bottom: { alignItems: 'center', gap: uiSize(18), paddingTop: uiSize(10), paddingBottom: uiSize(34) },
  ways: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center', gap: uiSize(10) },
  after: { paddingHorizontal: uiSize(24) },
});
