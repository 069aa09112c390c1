/*
 * Draws a strip with two separate targets side by side: a wide one that shows the call and leads
 * back to it, and a button that hangs up. They are siblings, not nested, so a press on the button
 * doesn't also return to the call. The strip keeps no state of its own; name, time and status are
 * derived from `call`, and both presses go to the parent.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useCallDuration } from '../call-duration';
import { callColors } from '../call-look';
import { callStatus, type ShownCall } from '../shown-call';

type CallReturnBannerProps = { call: ShownCall; onReturn: () => void; onHangup: () => void };

/** A strip above the app while its call is minimized: the way back, and the end of the call. */
export function CallReturnBanner({ call, onReturn, onHangup }: CallReturnBannerProps) {
  const { contact, video, camera } = call;
  const time = useCallDuration(call);
  // The parentheses matter: `+` binds tighter than `?:`, so without them the joined text would
  // become the condition and the status itself would be lost. A video call with the own camera on
  // gives the status followed by " · Камера включена"; otherwise the status stands alone.
  const status = callStatus(call) + (video && camera === 'on' ? ` · ${t('Камера включена')}` : '');
  return (
    <View style={styles.banner}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Вернуться к звонку')}
        onPress={onReturn}
        style={styles.way}
      >
        <Icon name={video ? 'video' : 'phone'} size={22} color={callColors.ink} />
        <View style={styles.words}>
          <View style={styles.line}>
            <SectionText numberOfLines={1} style={[styles.name, styles.short]}>
              {contact.name}
            </SectionText>
            <SectionText style={[styles.name, styles.whole]}> · {time}</SectionText>
          </View>
          <SectionText numberOfLines={1} style={styles.status}>
            {status}
          </SectionText>
        </View>
        <SectionText numberOfLines={2} style={styles.back}>
          {t('Вернуться к звонку')}
        </SectionText>
      </Pressable>
      <IconButton
        icon="hangup"
        size={22}
        color={callColors.ink}
        label={t('Завершить разговор')}
        onPress={onHangup}
        style={styles.end}
      />
    </View>
  );
}

/**
 * In the first line the name may shrink and the time may not, so a long name is cut and the
 * duration stays readable. `tabular-nums` gives the digits one width, so the text doesn't shift as
 * the time counts.
 */
const styles = StyleSheet.create({
  banner: {
    flexDirection: 'row',
    alignItems: 'center',
    paddingRight: uiSize(12),
    backgroundColor: callColors.green,
  },
  way: {
    flex: 1,
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    minHeight: uiSize(64),
    paddingHorizontal: uiSize(14),
  },
  words: { flex: 1 },
  line: { flexDirection: 'row' },
  short: { flexShrink: 1 },
  whole: { flexShrink: 0 },
  name: {
    fontSize: uiSize(15),
    lineHeight: uiSize(20),
    fontWeight: '700',
    fontVariant: ['tabular-nums'],
    color: callColors.ink,
  },
  status: { fontSize: uiSize(13), lineHeight: uiSize(18), color: callColors.ink },
  back: {
    maxWidth: uiSize(96),
    textAlign: 'right',
    textDecorationLine: 'underline',
    fontSize: uiSize(13),
    lineHeight: uiSize(17),
    color: callColors.ink,
  },
  end: { borderRadius: 22, backgroundColor: callColors.red },
});
