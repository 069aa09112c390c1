import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { callLabel } from '@/calls/state/call-labels';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { Button } from '@/ui/kit/pages/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { callColors, callTexts } from './call-look';
import { SpeakerButton } from './controls/audio-output';
import { CallControl } from './controls/call-control';
import { ChatLink } from './controls/chat-link';
import type { CallScreenProps, ShownCall } from './shown-call';

/** What can be done in a video call, and how it stands. */
export function VideoControls({ call, error, actions }: CallScreenProps) {
  useLanguage();
  const { phase, microphone, conversation } = call;
  const isSilent = phase === 'active' && (microphone === 'interrupted' || microphone === 'recovering');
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
      {isSilent && (
        <Button
          secondary
          compact
          disabled={microphone === 'recovering'}
          onPress={() => actions.act(() => conversation.recoverMicrophone())}
        >
          {t('Восстановить микрофон')}
        </Button>
      )}
      {buttonsOf(call, actions)}
    </>
  );
}

/** Nothing where the picture says it all. */
function statusOf(call: ShownCall): string {
  const { phase, audioBlocked, camera = 'off', microphone, peerMicrophone } = call;
  if (phase === 'incoming' || phase === 'ended') return '';
  if (audioBlocked) return t('Звук временно недоступен');
  if (phase !== 'active') return callLabel(call);
  if (camera === 'interrupted') return t('Камера приостановлена. Включите её, когда будете готовы.');
  if (camera === 'off') return t('Ваша камера выключена');
  const isHeard = [microphone, peerMicrophone].every(state => state !== 'interrupted' && state !== 'recovering');
  return isHeard ? '' : callLabel(call);
}

function buttonsOf(call: ShownCall, actions: CallScreenProps['actions']): ReactNode {
  const { phase, session, conversation, localMuted = false, camera = 'off' } = call;
  if (phase === 'incoming') {
    return (
      <View style={styles.answers}>
        <CallControl
          icon="hangup"
          look="end"
          size={86}
          label={t('Отклонить')}
          caption={t('Отклонить')}
          onPress={actions.hangup}
        />
        <CallControl
          icon="video"
          look="accept"
          size={86}
          label={t('Принять видеозвонок')}
          caption={t('Ответить')}
          onPress={actions.accept}
        />
      </View>
    );
  }
  if (phase === 'ended') {
    return (
      <View style={styles.after}>
        <Button onPress={actions.callAgain}>{t('Позвонить ещё раз')}</Button>
        <Button secondary onPress={actions.dismiss}>
          {t('Закрыть')}
        </Button>
      </View>
    );
  }
  if (phase !== 'active') {
    const cancel = (
      <CallControl
        icon="hangup"
        look="end"
        size={86}
        label={t('Отменить вызов')}
        caption={t('Отменить')}
        onPress={actions.hangup}
      />
    );
    return <SpeakerButton key={session} conversation={conversation} size={86} isFollowing leading={cancel} />;
  }
  const isOn = camera === 'on';
  return (
    <>
      <View style={styles.capsule}>
        <CallControl
          icon={localMuted ? 'micOff' : 'mic'}
          size={54}
          label={t(localMuted ? 'Включить микрофон' : 'Выключить микрофон')}
          caption={t('Микрофон')}
          isChosen={localMuted}
          onPress={() => conversation.mute(!localMuted)}
        />
        <CallControl
          icon={isOn ? 'video' : 'videoOff'}
          size={54}
          label={t(isOn ? 'Выключить камеру' : 'Включить камеру')}
          caption={t('Камера')}
          isChosen={!isOn}
          isDisabled={camera === 'starting'}
          onPress={() => actions.act(() => conversation.setCameraEnabled(!isOn))}
        />
        <CallControl
          icon="switchCamera"
          size={54}
          label={t('Переключить камеру')}
          caption={t('Повернуть')}
          isDisabled={!isOn}
          onPress={() => actions.act(() => conversation.switchCamera())}
        />
        <CallControl
          icon="hangup"
          look="end"
          size={54}
          label={t('Завершить разговор')}
          caption={t('Завершить')}
          onPress={actions.hangup}
        />
      </View>
      <ChatLink onPress={actions.openChat} />
    </>
  );
}

const styles = StyleSheet.create({
  status: {
    ...callTexts.notice,
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(5),
    borderRadius: uiSize(16),
    overflow: 'hidden',
    backgroundColor: callColors.veil,
  },
  answers: { flexDirection: 'row', justifyContent: 'center', gap: uiSize(76), paddingBottom: uiSize(16) },
  after: { width: '100%', maxWidth: uiSize(400), gap: uiSize(10), paddingBottom: uiSize(16) },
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
