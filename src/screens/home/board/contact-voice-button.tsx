/*
 * Turns touches on one button into a call or a voice message. The responder callbacks pass each
 * touch to a press object that lives as long as the component, and it answers through `onCall`,
 * `onStart`, `onStop` and `onCancel`. Calls go to `placeCall`, the rest to the recorder from the
 * context. The recorder's phase for this contact comes back and decides the icon, the words and
 * whether the button may look switched off.
 */
import { useContext, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { canCall, placeCall } from '@/screens/calls/place-call';
import { keyPress } from '@/screens/media/recording/key-press';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Icon } from '@/ui/kit/icons/icon';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { ContactDragContext } from '../drag/contact-drag';
import { ContactRecorderContext, useContactRecording } from './contact-recorder';
import { createVoicePress } from './voice-press';

type ContactVoiceButtonProps = {
  contact: Contact;
  /** A strip along a card rather than a circle at the end of a row. */
  isCard: boolean;
  /**
   * Matters only on a card; a circle shows no words either way.
   */
  hasText: boolean;
};

/** Calls a contact by two taps, and sends them what is said while it is held. */
export function ContactVoiceButton({ contact, isCard, hasText }: ContactVoiceButtonProps) {
  const { publicKey, name } = contact;
  const messenger = useMessengerSource();
  const recorder = useContext(ContactRecorderContext);
  const drag = useContext(ContactDragContext);
  const isReachable = useHub(hub => canCall(hub, publicKey));
  const target = useTutorialTarget('call', isReachable);
  const { phase, error } = useContactRecording(publicKey);
  const isRecording = phase === 'listening';
  // Switched off, a browser's button would lose the finger that holds it, and what it says with it.
  const isOff = !isReachable && phase === 'idle';

  // `press` below is made once and holds on to the `call` of the first render, hence the steady
  // handler.
  const call = useSteadyHandler(async () => {
    const failure = await placeCall(messenger.current(), publicKey, false);
    // Read anew, as the hub may have changed or gone during the wait; without one there is nowhere
    // to show the failure.
    const { hub } = messenger.current();
    if (!failure || !hub) return;
    hub.toast.say(failure);
    hub.emit();
  });
  // Kept in state because recording redraws the button in the middle of a hold, and a new press
  // object would know nothing of that hold. Its callbacks keep the `publicKey` and `recorder` of
  // the first render, so one mounted button must stay with one contact.
  const [press] = useState(() =>
    createVoicePress({
      onCall: () => void call(),
      onStart: () => recorder?.start(publicKey),
      onStop: () => recorder?.stop(publicKey),
      onCancel: () => recorder?.cancel(publicKey),
    }),
  );
  // A button that disappears under the finger cancels its press.
  useEffect(() => press.cancel, [press]);
  return (
    <View>
      <View
        ref={target}
        accessible
        role="button"
        aria-label={t('Позвонить: ') + name}
        aria-disabled={isOff}
        {...keyPress(() => {
          // This way goes past the press object: it calls at once, without a second tap, and only
          // when the contact is reachable.
          if (isReachable) void call();
        })}
        // Also while it is off: the card below must not take the touch for its own.
        onStartShouldSetResponder={() => true}
        onResponderGrant={({ nativeEvent }) => {
          // Comes before the test of reachability, so a touch on a switched-off button ends the
          // board's drag as well.
          drag?.cancel();
          // At most one rather than exactly one: a mouse reports no touches.
          if (isReachable && nativeEvent.touches.length <= 1) press.begin(nativeEvent);
        }}
        onResponderStart={({ nativeEvent }) => {
          // A second finger cancels the press, whatever the first one has begun.
          if (nativeEvent.touches.length > 1) press.cancel();
        }}
        onResponderMove={({ nativeEvent }) => press.move(nativeEvent)}
        onResponderRelease={({ nativeEvent }) => press.release(nativeEvent)}
        onResponderTerminationRequest={() => !press.hasHeld()}
        onResponderTerminate={press.cancel}
        style={[isCard ? looks.strip : looks.circle, styles.button, isOff && styles.off]}
      >
        <Icon name={isRecording ? 'mic' : 'phone'} size={isCard ? 16 : 20} color={colors.blue} />
        {isCard && hasText && (
          <View style={styles.words}>
            <SectionText numberOfLines={1} style={looks.word}>
              {t(isRecording ? 'Запись…' : phase === 'processing' ? 'Отправка…' : 'Позвонить')}
            </SectionText>
          </View>
        )}
      </View>
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={[looks.error, !isCard && styles.narrow]}>
          {t(error)}
        </TransientNotice>
      )}
    </View>
  );
}

/**
 * The circle keeps to the right by `alignSelf`: an error below may be up to `uiSize(130)` wide and
 * would otherwise leave the 44 wide circle at the left of that space.
 */
const looks = themedStyles(() => ({
  circle: {
    width: 44,
    height: 44,
    alignSelf: 'flex-end',
    borderWidth: 1,
    borderRadius: 22,
    borderColor: colors.contactCallBorder,
    backgroundColor: colors.contactCall,
  },
  strip: {
    flexDirection: 'row',
    gap: uiSize(6),
    height: uiSize(38),
    paddingHorizontal: uiSize(6),
    borderRadius: uiSize(19),
    backgroundColor: colors.contactCall,
  },
  word: { fontSize: uiSize(13), fontWeight: '600', color: colors.blue },
  error: { marginTop: uiSize(3), fontSize: uiSize(11), lineHeight: uiSize(14), color: colors.red },
}));

/**
 * The cast keeps `userSelect` and `cursor` out of the style type check.
 */
const styles = StyleSheet.create({
  button: { alignItems: 'center', justifyContent: 'center', userSelect: 'none', cursor: 'pointer' } as object,
  off: { opacity: 0.45 },
  words: { flexShrink: 1 },
  narrow: { maxWidth: uiSize(130), textAlign: 'right' },
});
