/*
 * Fills the space of a chat without messages with one of two views: a small plate that says why
 * nothing can be shown, or a card that invites the user to write. The choice follows from the
 * props alone, and no state is kept.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

type EmptyChatProps = {
  /** The history is loaded. */
  isReady: boolean;
  /**
   * An empty string means no failure. The text is shown as given, without t(), and just while
   * isReady is false.
   */
  error: string;
  isBlocked: boolean;
  canCall: boolean;
};

/** In the place of the messages: an invitation to write the first one, or why there are none yet. */
export function EmptyChat({ isReady, error, isBlocked, canCall }: EmptyChatProps) {
  // Loading comes before the block: with isReady false and isBlocked true the plate shows the
  // error or, if that is empty, the loading text. The blacklist text appears once isReady is true.
  if (!isReady || isBlocked) {
    return (
      <View style={styles.place}>
        <SectionText style={[styles.line, styles.plate]}>
          {isReady ? t('Контакт в чёрном списке') : error || t('Читаем сохранённую переписку…')}
        </SectionText>
      </View>
    );
  }
  // Each line of the invitation is its own React key, so the two texts must differ in every
  // language. Without canCall the list has one line.
  return (
    <View style={styles.place}>
      <View style={[styles.card, { backgroundColor: colors.surface }]}>
        <View style={[styles.badge, { backgroundColor: colors.blueLight }]}>
          <Icon name="chat" size={34} color={colors.blue} />
        </View>
        <SectionText accessibilityRole="header" style={[styles.title, { color: colors.ink }]}>
          {t('Больше важных разговоров')}
        </SectionText>
        <View>
          {[t('Напишите пару тёплых слов'), ...(canCall ? [t('или просто позвоните.')] : [])].map(line => (
            <SectionText key={line} style={[styles.line, { color: colors.text }]}>
              {line}
            </SectionText>
          ))}
        </View>
      </View>
    </View>
  );
}

/**
 * The badge is a circle, its radius of 33 being half of 66. The plate brings its own text and
 * background colours instead of the theme's.
 */
const styles = StyleSheet.create({
  place: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: chatUiSize(24) },
  card: {
    maxWidth: chatUiSize(300),
    alignItems: 'center',
    gap: chatUiSize(10),
    padding: chatUiSize(22),
    borderRadius: chatUiSize(24),
  },
  badge: {
    width: chatUiSize(66),
    height: chatUiSize(66),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: chatUiSize(33),
  },
  title: { textAlign: 'center', fontSize: chatUiSize(19), fontWeight: '600' },
  line: { textAlign: 'center', fontSize: chatUiSize(15), lineHeight: chatUiSize(21) },
  plate: {
    paddingHorizontal: chatUiSize(12),
    paddingVertical: chatUiSize(5),
    borderRadius: chatUiSize(12),
    overflow: 'hidden',
    color: '#28455e',
    backgroundColor: '#fffffff0',
  },
});
