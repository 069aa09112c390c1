/*
 * Turns one snapshot of a call into a few short notices and the set of buttons that fits its
 * phase. An error comes first, then a status line, then the offer to recover a lost microphone,
 * and the buttons last. The two helpers read the phase and the camera from the same `call`, so
 * words and buttons agree. No state is kept here: the camera buttons hand their work to
 * `actions.act`, and its outcome shows when the screen is drawn with a new `call`.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { callLabel } from '@/calls/state/call-labels';
import { t } from '@/core/i18n/language';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { callColors, callTexts } from './call-look';
import {
  AfterCall,
  AnswerButtons,
  HangupButton,
  isMicrophoneLost,
  MicButton,
  RecoverMicrophone,
  WaitingButtons,
} from './controls/call-buttons';
import { CallControl } from './controls/call-control';
import { ChatLink } from './controls/chat-link';
import { type CallScreenProps, callStatus, type ShownCall } from './shown-call';

/** What can be done in a video call, and how it stands. */
export function VideoControls({ call, error, actions }: CallScreenProps) {
  // An empty string stands for no line at all; drawn all the same, it would leave an empty padded
  // veil over the picture.
  const status = statusOf(call);
  return (
    <>
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {error}
        </TransientNotice>
      )}
      {status !== '' && (
        <SectionText accessibilityLiveRegion="polite" style={styles.status}>
          {status}
        </SectionText>
      )}
      {call.phase === 'active' && isMicrophoneLost(call) && <RecoverMicrophone call={call} actions={actions} />}
      {buttonsOf(call, actions)}
    </>
  );
}

/** Nothing where the picture says it all. */
function statusOf(call: ShownCall): string {
  // A call without a camera value counts as one with the camera off, here as in `buttonsOf`.
  const { phase, audioBlocked, isRecovering, camera = 'off', cameraTrouble, microphone, peerMicrophone } = call;
  if (phase === 'incoming' || phase === 'ended') return '';
  // Trouble with the sound or the connection goes before the camera: an active call that is
  // recovering with its camera off shows `callStatus`, not the words about the camera.
  if (audioBlocked || isRecovering || phase !== 'active') return callStatus(call);
  if (camera === 'interrupted') {
    return t(cameraTrouble ?? 'Камера приостановлена. Включите её, когда будете готовы.');
  }
  if (camera === 'off') return t('Ваша камера выключена');
  // Only these two states count as not heard, so an unknown microphone passes: undefined here and
  // 'recovering' at the peer gives the label, undefined at both gives no line.
  const isHeard = [microphone, peerMicrophone].every(state => state !== 'interrupted' && state !== 'recovering');
  return isHeard ? '' : callLabel(call);
}

function buttonsOf(call: ShownCall, actions: CallScreenProps['actions']): ReactNode {
  const { phase, calls, camera = 'off' } = call;
  if (phase === 'incoming') return <AnswerButtons actions={actions} isVideo style={styles.lifted} />;
  if (phase === 'ended') return <AfterCall actions={actions} style={styles.lifted} />;
  // The returns up to here leave only the active phase for the camera buttons below.
  if (phase !== 'active') return <WaitingButtons call={call} actions={actions} />;
  // True for 'on' alone. While the camera is 'starting' both camera buttons are disabled; when it
  // is 'interrupted' the first one can be pressed and asks for `setCameraEnabled(true)`.
  const isOn = camera === 'on';
  return (
    <>
      <View style={styles.capsule}>
        <MicButton call={call} size={54} caption={t('Микрофон')} />
        <CallControl
          icon={isOn ? 'video' : 'videoOff'}
          size={54}
          label={t(isOn ? 'Выключить камеру' : 'Включить камеру')}
          caption={t('Камера')}
          isChosen={!isOn}
          isDisabled={camera === 'starting'}
          onPress={() => actions.act(() => calls.setCameraEnabled(!isOn))}
        />
        <CallControl
          icon="switchCamera"
          size={54}
          label={t('Переключить камеру')}
          caption={t('Повернуть')}
          isDisabled={!isOn}
          onPress={() => actions.act(() => calls.switchCamera())}
        />
        <HangupButton actions={actions} size={54} />
      </View>
      <ChatLink onPress={actions.openChat} />
    </>
  );
}

/**
 * In `status` the shared notice look is spread first, so that the keys after it win.
 */
const styles = StyleSheet.create({
  status: {
    ...callTexts.notice,
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(5),
    borderRadius: uiSize(16),
    overflow: 'hidden',
    backgroundColor: callColors.veil,
  },
  lifted: { paddingBottom: uiSize(16) },
  capsule: {
    flexDirection: 'row',
    gap: uiSize(6),
    paddingHorizontal: uiSize(12),
    paddingTop: uiSize(12),
    paddingBottom: uiSize(9),
    borderRadius: uiSize(32),
    backgroundColor: callColors.veil,
  },
});
