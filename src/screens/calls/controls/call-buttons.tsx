/*
 * Gives a call its buttons for each stage: answering, waiting, talking and what follows a call
 * nobody took. They keep no state of the call: a press goes to `actions` or to the call's `calls`,
 * and the look follows the `call` that is passed in. Declining, cancelling and ending are one
 * action, `hangup`, under different words.
 */
import { useEffect, useState } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { CallActions, ShownCall } from '../shown-call';
import { SpeakerButton } from './audio-output';
import { CallControl } from './call-control';

type Buttons = { actions: CallActions; style?: StyleProp<ViewStyle> };

/** What somebody who is called can press. */
export function AnswerButtons({ actions, isVideo = false, style }: Buttons & { isVideo?: boolean }) {
  // These circles, like those of `WaitingButtons`, measure 86 units instead of the usual 78.
  return (
    <View style={[styles.answers, style]}>
      <CallControl
        icon="hangup"
        look="end"
        size={86}
        label={t('Отклонить')}
        caption={t('Отклонить')}
        onPress={actions.hangup}
      />
      <CallControl
        icon={isVideo ? 'video' : 'phone'}
        look="accept"
        size={86}
        label={t(isVideo ? 'Принять видеозвонок' : 'Принять')}
        caption={t('Принять')}
        onPress={actions.accept}
      />
    </View>
  );
}

/** What the caller can press until the other one answers. */
export function WaitingButtons({ call: { session, calls }, actions }: Buttons & { call: ShownCall }) {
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
  // It follows the outputs because they can come and go until the call is connected. The key gives
  // another session a control of its own.
  return <SpeakerButton key={session} calls={calls} size={86} isFollowing leading={cancel} />;
}

/**
 * Without a `size` the default of `CallControl` applies.
 */
export function HangupButton({ actions, size }: { actions: CallActions; size?: number }) {
  return (
    <CallControl
      icon="hangup"
      look="end"
      size={size}
      label={t('Завершить разговор')}
      caption={t('Завершить')}
      onPress={actions.hangup}
    />
  );
}

/** `caption` is translated. */
export function MicButton({ call, caption, size }: { call: ShownCall; caption: string; size?: number }) {
  // A missing value counts as not muted, so the first press calls `mute(true)`. The button is lit
  // while the microphone is off, not while it is on.
  const { localMuted = false, calls } = call;
  return (
    <CallControl
      icon={localMuted ? 'micOff' : 'mic'}
      size={size}
      label={t(localMuted ? 'Включить микрофон' : 'Выключить микрофон')}
      caption={caption}
      isChosen={localMuted}
      onPress={() => calls.mute(!localMuted)}
    />
  );
}

/** The contact can't hear the user now. */
export function isMicrophoneLost({ microphone }: ShownCall): boolean {
  // A microphone that is being recovered is still lost. The hint and the recovery button therefore
  // stay until recovery has ended, with the button disabled meanwhile.
  return microphone === 'interrupted' || microphone === 'recovering';
}

export function RecoverMicrophone({ call: { microphone, calls }, actions }: Buttons & { call: ShownCall }) {
  return (
    <Button
      secondary
      compact
      disabled={microphone === 'recovering'}
      onPress={() => actions.act(() => calls.recoverMicrophone())}
    >
      {t('Восстановить микрофон')}
    </Button>
  );
}

/** The finger that was to answer or to give up may still come down where a call is over meanwhile. */
const SURPRISE_MS = 1000;

/** Once a call is over that nobody took. */
export function AfterCall({ actions, style }: Buttons) {
  // Calling again is locked for the first second after mounting, while closing works at once. The
  // timer isn't started again by later draws.
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSeen(true), SURPRISE_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <View style={[styles.after, style]}>
      <Button disabled={!isSeen} onPress={actions.callAgain}>
        {t('Позвонить ещё раз')}
      </Button>
      <Button secondary onPress={actions.dismiss}>
        {t('Закрыть')}
      </Button>
    </View>
  );
}

const styles = StyleSheet.create({
  answers: { flexDirection: 'row', justifyContent: 'center', gap: uiSize(76) },
  after: { width: '100%', maxWidth: uiSize(400), gap: uiSize(10) },
});
