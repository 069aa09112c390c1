/*
 * Shows a call in a panel above the letter: a status line, the tiles if there is video, and the
 * controls. What appears follows from `call` and the other props, and the panel holds no state of
 * its own. Hanging up, accepting and switching the camera are passed as tasks to `act`, while
 * `isBusy` blocks these buttons. The call can be expanded to its own screen once the letter is
 * open.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import { callLabel } from '@/calls/state/call-labels';
import { t } from '@/core/i18n/language';
import { callColors } from '@/screens/calls/call-look';
import { SpeakerButton } from '@/screens/calls/controls/audio-output';
import { MicButton } from '@/screens/calls/controls/call-buttons';
import { CallControl } from '@/screens/calls/controls/call-control';
import type { ShownCall } from '@/screens/calls/shown-call';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { Icon } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { TogetherCallTiles } from './call-tiles';

type CallPanelProps = {
  call: ShownCall;
  /** The letter is open: the call may cover it. */
  isOpened: boolean;
  isBusy: boolean;
  /**
   * Takes a task that hasn't started, so the owner decides when it runs and can wait for its end.
   */
  act: (task: () => Promise<void>) => void;
};

/** The call of two people above the letter that they open. */
export function CallPanel({ call, isOpened, isBusy, act }: CallPanelProps) {
  const messenger = useMessengerSource();
  const { phase, video = false, contact } = call;
  // Without video a button in the head calls this as soon as the letter is open. With video the
  // tiles get it instead, and not before the call is active.
  const expand = () => messenger.current().showCall();
  return (
    <View testID="together-call-panel" style={styles.panel}>
      <ScrollView contentContainerStyle={styles.content}>
        <View style={styles.head}>
          <Icon name={video ? 'video' : 'phone'} size={18} color={callColors.ink} />
          <SectionText matchIos numberOfLines={2} accessibilityLiveRegion="polite" style={styles.status}>
            {`${statusOf(call)} · ${contact.name}`}
          </SectionText>
          {isOpened && !video && (
            <IconButton
              icon="fullscreen"
              size={20}
              color={callColors.ink}
              label={t('Развернуть звонок')}
              onPress={expand}
            />
          )}
        </View>
        {video && <TogetherCallTiles call={call} onExpand={isOpened && phase === 'active' ? expand : undefined} />}
        <Controls call={call} isBusy={isBusy} act={act} />
      </ScrollView>
    </View>
  );
}

function statusOf(call: ShownCall): string {
  // Checked before the usual label, which would otherwise stand in place of the news that the call
  // goes on by voice or that the video is coming back. With no adaptation or another mode,
  // `callLabel` decides.
  const mode = call.videoAdaptation?.mode;
  if (mode === 'audio') return t('Связь слабая · продолжаем голосом');
  if (mode === 'recovering') return t('Связь восстановилась · возвращаем видео');
  return callLabel(call);
}

/** With room for the words below. */
const SIZE = 60;

function Controls({ call, isBusy, act }: Omit<CallPanelProps, 'isOpened'>) {
  const messenger = useMessengerSource();
  // A missing `camera` counts as off. 'starting' isn't on either, so the button then shows the
  // camera as off and is blocked until the state changes.
  const { phase, session, video, camera = 'off', calls, contact } = call;
  const isIncoming = phase === 'incoming';
  const isCameraOn = camera === 'on';
  // Serves both layouts below. For an incoming call the same request declines it, so the label
  // changes while the caption stays. Without a hub the task ends and does nothing.
  const hangUp = (
    <CallControl
      icon="hangup"
      look="end"
      size={SIZE}
      label={t(isIncoming ? 'Отклонить' : 'Завершить разговор')}
      caption={t('Завершить')}
      isDisabled={isBusy}
      onPress={() => act(async () => messenger.current().hub?.hangup(contact.publicKey))}
    />
  );
  // Until the call is active, neither microphone, camera nor speaker is offered. An incoming call
  // gets the accept button beside this one for hanging up; other phases get hanging up alone.
  if (phase !== 'active') {
    return (
      <View style={styles.controls}>
        {isIncoming && (
          <CallControl
            icon="phone"
            look="accept"
            size={SIZE}
            label={t('Принять звонок')}
            caption={t('Принять')}
            isDisabled={isBusy}
            onPress={() => act(async () => messenger.current().hub?.accept(contact.publicKey))}
          />
        )}
        {hangUp}
      </View>
    );
  }
  // For the camera `isChosen` marks the state off, not on, and a press asks for the reverse of the
  // state shown. The microphone button doesn't get `isBusy`, so a running task doesn't block it
  // from here.
  const leading = (
    <>
      <MicButton call={call} size={SIZE} caption={t('Микрофон')} />
      {video && (
        <CallControl
          icon={isCameraOn ? 'video' : 'videoOff'}
          size={SIZE}
          label={t(isCameraOn ? 'Выключить камеру' : 'Включить камеру')}
          caption={t('Камера')}
          isChosen={!isCameraOn}
          isDisabled={isBusy || camera === 'starting'}
          onPress={() => act(() => calls.setCameraEnabled(!isCameraOn))}
        />
      )}
    </>
  );
  // The key mounts the button anew for each session, so no state inside it carries over from an
  // earlier call. The other controls are handed to it as `leading` and `trailing` and so share its
  // row.
  return <SpeakerButton key={session} calls={calls} size={SIZE} gap={2} leading={leading} trailing={hangUp} />;
}

/**
 * `panel` takes at most 51% of its parent's height, which leaves room for the letter. When the
 * tiles and controls need more, they can be reached by scrolling.
 */
const styles = StyleSheet.create({
  panel: { maxHeight: '51%', backgroundColor: callColors.scene },
  content: { gap: 8, paddingHorizontal: 16, paddingVertical: 8 },
  head: { flexDirection: 'row', alignItems: 'center', gap: 8, minHeight: 44 },
  status: { flex: 1, fontSize: 15, lineHeight: 20, color: callColors.ink },
  controls: { flexDirection: 'row', justifyContent: 'center', gap: 24 },
});
