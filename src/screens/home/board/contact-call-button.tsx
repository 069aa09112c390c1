/*
 * Draws a button that calls one contact, as a strip on a card or a circle in a row, and switches
 * it off while `canCall` refuses the contact. The hub is read in two ways: `useHub` keeps the look
 * in step with reachability, while a tap asks the messenger source for the hub of that moment.
 */
import { Pressable, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { Contact } from '@/model/contacts/contact-record';
import { canCall, placeCall } from '@/screens/calls/place-call';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** Calls a contact from the board: a circle at the end of a row, or a strip along a card. */
export function ContactCallButton({ contact, isCard }: { contact: Contact; isCard: boolean }) {
  // Nothing is taken from these two hooks; the words from `t` and the icon's colour are read anew
  // at each render.
  useLanguage();
  useThemePreference();
  const messenger = useMessengerSource();
  const { publicKey, name } = contact;
  const isReachable = useHub(hub => canCall(hub, publicKey));
  const call = async () => {
    const failure = await placeCall(messenger.current(), publicKey, false);
    // Read again after the wait: by then the hub may be another one, or gone, and the one from
    // before the call must not be used.
    const { hub } = messenger.current();
    if (!failure || !hub) return;
    hub.toast = failure;
    hub.emit();
  };
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('Позвонить: ') + name}
      accessibilityState={{ disabled: !isReachable }}
      disabled={!isReachable}
      onPress={() => void call()}
      style={[isCard ? looks.strip : looks.circle, !isReachable && { opacity: 0.45 }]}
    >
      <Icon name="phone" size={isCard ? 16 : 20} color={colors.blue} />
      {isCard && (
        <View style={{ flexShrink: 1 }}>
          <SectionText numberOfLines={1} style={looks.word}>
            {t('Позвонить')}
          </SectionText>
        </View>
      )}
    </Pressable>
  );
}

/**
 * Corner radii are half the height, which gives round ends: 22 of 44 for the circle, 19 of 38 for
 * the strip before `uiSize`. The circle's size does not go through `uiSize`.
 */
const looks = themedStyles(() => ({
  circle: {
    width: 44,
    height: 44,
    borderWidth: 1,
    borderRadius: 22,
    alignItems: 'center',
    justifyContent: 'center',
    borderColor: colors.contactCallBorder,
    backgroundColor: colors.contactCall,
  },
  strip: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(6),
    height: uiSize(38),
    paddingHorizontal: uiSize(6),
    borderRadius: uiSize(19),
    backgroundColor: colors.contactCall,
  },
  word: { fontSize: uiSize(13), fontWeight: '600', color: colors.blue },
}));
