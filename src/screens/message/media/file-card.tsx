/*
 * Draws a pressable card with an icon in a badge, a title of at most two lines and a small line
 * below it, with room for children. It keeps no state: what isn't drawn here goes on to the
 * pressable.
 */
import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { PlainPress, type PlainPressProps } from '@/ui/kit/light/plain-press';
import { PlainView } from '@/ui/kit/light/plain-view';
import { WhenStill } from '@/ui/kit/light/when-still';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

/**
 * The card sets the style and the content of the pressable itself, so both are taken out;
 * `children` comes back below with another place, under the small line.
 */
type FileCardProps = Omit<PlainPressProps, 'children' | 'style'> & {
  icon: IconName;
  title: string;
  /** Small, below the title. */
  note?: string | undefined;
  /** What a tap does, in its place. */
  action?: string | undefined;
  children?: ReactNode;
};

/** A file as people see it in a chat. It has the same height in every state. */
export function FileCard({ icon, title, note, action, children, ...press }: FileCardProps) {
  return (
    <PlainPress {...press} accessibilityRole="button" style={styles.card}>
      <PlainView style={[styles.badge, { backgroundColor: colors.blueLight }]}>
        <WhenStill>
          <Icon name={icon} size={24} color={colors.blue} />
        </WhenStill>
      </PlainView>
      <PlainView style={styles.words}>
        <SectionText numberOfLines={2} style={[styles.title, { color: colors.ink }]}>
          {title}
        </SectionText>
        <PlainView style={styles.note}>
          {(action || note) && (
            <SectionText style={[styles.small, { color: action ? colors.blue : colors.muted }]}>
              {action ?? note}
            </SectionText>
          )}
          {children}
        </PlainView>
      </PlainView>
    </PlainPress>
  );
}

/**
 * The words set the height: before scaling, a title of one line takes 19 and the note 24, together
 * 43, just above the badge's 42. So the height changes with the lines of the title, but not with a
 * note that fits into its 24.
 */
const styles = StyleSheet.create({
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(10),
    width: chatUiSize(224),
    maxWidth: '100%',
    padding: chatUiSize(10),
  },
  badge: {
    width: chatUiSize(42),
    height: chatUiSize(42),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: chatUiSize(12),
  },
  words: { flex: 1 },
  title: { fontSize: chatUiSize(15), lineHeight: chatUiSize(19) },
  // As high as a line of text above a bar.
  note: { minHeight: chatUiSize(24), justifyContent: 'center' },
  small: { fontSize: chatUiSize(12) },
});
