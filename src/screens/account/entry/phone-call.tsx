/*
 * Leads a person through proving a phone number by a call: a button asks for a number, the number
 * is shown with a button to dial it, and then the confirmation takes their place. `usePhoneCall`
 * gets the props and holds the progress; the component picks what to draw from `isConfirmed`
 * first, then `number`, then `isRequesting`. While a number waits for its call,
 * `RegistrationWaiting` pulses a line of text. A failure to open the dialer is handed to the same
 * hook, so it is shown through `call.failure` too.
 */
import { useEffect, useRef } from 'react';
import { Animated, View } from 'react-native';
import type { LegalConsent } from '@/account/service/confirmation';
import { type Language, t } from '@/core/i18n/language';
import { openLink } from '@/platform/open-link';
import { Button } from '@/ui/kit/controls/button';
import { RevealedPart } from '@/ui/kit/pages/page';
import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { FieldIssue } from '../look/notices';
import { usePhoneCall } from './use-phone-call';

export type RegistrationCallProps = {
  login: string;
  /** With its mask. */
  phone: string;
  email: string;
  legal: LegalConsent | undefined;
  /** Whether everything else in the form is complete. */
  ready: boolean;
  /**
   * Disables both the button that asks for a number and the one that dials it; `ready` holds back
   * only the first.
   */
  disabled: boolean;
  /** Told the proof of the number, and an empty text when it has run out. */
  onVerified: (token: string) => void;
  onRequestStateChange: (state: 'requesting' | 'issued' | 'failed') => void;
  locale: Language;
};

/** Proves a phone number: the person calls a number of the server from it. */
export function RegistrationCall(props: RegistrationCallProps) {
  const { ready, disabled, locale } = props;
  // The hook gets the callbacks with the other props, so neither `onVerified` nor
  // `onRequestStateChange` is called in this component.
  const call = usePhoneCall(props);
  const say = (text: string) => t(text, [], locale);
  // Everything but the plus and the digits is dropped for the link: `+7 000 000-00-00` becomes
  // `tel:+70000000000`. When the link can't be opened, the person is asked to dial by hand.
  const dial = (number: string) =>
    openLink(`tel:${number.replace(/[^+\d]/g, '')}`).catch(() =>
      call.fail('Не удалось открыть приложение телефона. Наберите номер вручную.'),
    );
  return (
    <View style={{ gap: uiSize(10) }}>
      {call.isConfirmed ? (
        <SectionText matchIos accessibilityLiveRegion="polite" style={looks.confirmed}>
          {say('Номер телефона подтвержден')}
        </SectionText>
      ) : call.number !== undefined ? (
        <>
          <SectionText matchIos selectable style={[looks.confirmed, { color: colors.ink }]}>
            {call.number}
          </SectionText>
          <Button registration compact disabled={disabled} onPress={() => void dial(call.number!)}>
            {say('Позвонить для подтверждения')}
          </Button>
          <RegistrationWaiting locale={locale} />
          <SectionText matchIos style={looks.small}>
            {say('Стоимость звонка зависит от тарифа вашего оператора.')}
          </SectionText>
        </>
      ) : (
        <Button
          registration
          compact
          prominent
          disabled={disabled || call.isRequesting || !ready}
          onPress={call.request}
        >
          {say(call.isRequesting ? 'Подождите…' : 'Получить проверочный номер')}
        </Button>
      )}
      {!call.isConfirmed && (
        <SectionText matchIos style={looks.hint}>
          {say('Позвоните с вашего номера, указанного выше. После звонка вернитесь в Rivu')}
        </SectionText>
      )}
      {call.failure !== '' && (
        <RevealedPart key={call.failure}>
          <FieldIssue text={call.failure} />
        </RevealedPart>
      )}
    </View>
  );
}

/**
 * The length of one fade; a whole pulse goes down and up again and takes 3.2 seconds.
 */
const PULSE_MS = 1600;

/** Shown while the server waits for the call. */
export function RegistrationWaiting({ locale }: { locale: Language }) {
  const isVisible = useAppVisible();
  const isStill = useReducedMotion();
  const isMoving = isVisible && !isStill;
  const opacity = useRef(new Animated.Value(1)).current;
  useEffect(() => {
    // A stopped loop leaves the opacity wherever it was, perhaps at 0.7. Without this reset the
    // text would stay pale when the motion ends.
    opacity.setValue(1);
    if (!isMoving) return;
    // `isInteraction: false` keeps the endless loop from holding back work that waits for running
    // interactions to end.
    const fade = (toValue: number) =>
      Animated.timing(opacity, { toValue, duration: PULSE_MS, useNativeDriver: true, isInteraction: false });
    const loop = Animated.loop(Animated.sequence([fade(0.5), fade(1)]));
    loop.start();
    // Runs on unmount and before the effect runs again, so two loops never drive the same value.
    return () => loop.stop();
  }, [opacity, isMoving]);
  return (
    <Animated.View style={{ opacity, marginVertical: uiSize(8) }}>
      <SectionText matchIos accessibilityLiveRegion="polite" style={looks.waiting}>
        {t('Ждём вашего звонка', [], locale)}
      </SectionText>
    </Animated.View>
  );
}

const looks = themedStyles(() => {
  const { confirmed, waiting, small } = registrationAppearance(uiSize, colors);
  return { confirmed, waiting, small, hint: { ...small, textAlign: 'center' } };
});
