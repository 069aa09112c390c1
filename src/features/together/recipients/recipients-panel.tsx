/*
 * Lays out a scrollable page with a heading, the recipient choices, a hint, an error if there is
 * one, and the button that opens. It keeps no state: the selection, `busy`, `canOpen` and `error`
 * come from the caller, and presses go back through `onChange` and `onOpen`.
 */
import type { ComponentProps, ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import { TogetherRecipientChoices } from './recipient-choices';

/**
 * These four props take their types from the choices component and are passed on to it untouched.
 * `disabled` isn't among them, because the panel derives it from `busy`. `multiple` isn't either,
 * so its default of several contacts holds.
 */
type RecipientsPanelProps = Pick<
  ComponentProps<typeof TogetherRecipientChoices>,
  'choices' | 'selected' | 'onChange' | 'maxSelected'
> & {
  /**
   * Shown as it is, so it must already be translated, whereas `error` goes through `t` here.
   */
  title: string;
  art?: ReactNode;
  /**
   * Turns off both the choices and the button. The button fades only for `canOpen`, not for this.
   */
  busy: boolean;
  /**
   * Turns off the button alone. The choices stay usable, so that the user can get to a selection
   * that can be opened.
   */
  canOpen: boolean;
  /** Why it couldn't be opened, in Russian. */
  error: string;
  onOpen: () => void;
  children?: ReactNode;
};

/** With whom to do something, and the way to it. */
export function TogetherRecipientsPanel({
  title,
  art,
  busy,
  canOpen,
  error,
  onOpen,
  children,
  ...choices
}: RecipientsPanelProps) {
  // The palette's `error` is renamed because the prop of that name is in the same scope.
  const { honey, ink, muted, accent, onAccent, error: red } = warmTogetherPalette();
  const quiet = { color: muted };
  return (
    <ServiceScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.page}>
      <View style={[styles.head, { backgroundColor: honey }]}>
        <View style={styles.words}>
          <SectionText accessibilityRole="header" style={[styles.title, { color: ink }]}>
            {title}
          </SectionText>
          <SectionText style={quiet}>{t('Выберите чат')}</SectionText>
        </View>
        {art}
      </View>
      <TogetherRecipientChoices {...choices} disabled={busy} />
      <SectionText style={quiet}>{t('Выберите один общий чат или одного либо нескольких контактов.')}</SectionText>
      {error !== '' && (
        <SectionText accessibilityRole="alert" style={{ color: red }}>
          {t(error)}
        </SectionText>
      )}
      <Pressable
        testID="tools-room-open"
        accessibilityRole="button"
        accessibilityLabel={t('Открыть')}
        disabled={busy || !canOpen}
        onPress={onOpen}
        style={[styles.open, { backgroundColor: accent }, !canOpen && styles.faded]}
      >
        <SectionText style={[styles.label, { color: onAccent }]}>{`${t('Открыть')} ↗`}</SectionText>
      </Pressable>
      {children}
    </ServiceScrollView>
  );
}

const styles = StyleSheet.create({
  page: { gap: uiSize(14), padding: uiSize(14) },
  head: { flexDirection: 'row', alignItems: 'center', padding: uiSize(16), borderRadius: uiSize(20) },
  words: { flex: 1, gap: uiSize(4) },
  title: { fontSize: uiSize(22), fontWeight: '700' },
  open: {
    alignSelf: 'flex-end',
    minHeight: uiSize(48),
    justifyContent: 'center',
    paddingHorizontal: uiSize(22),
    borderRadius: uiSize(24),
  },
  faded: { opacity: 0.45 },
  label: { fontSize: uiSize(16), fontWeight: '700' },
});
