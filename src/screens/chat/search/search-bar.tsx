/*
 * Draws the bar of the chat search: the text field, the buttons to step between matches and to
 * close, and a line that tells how many there are. It keeps no state of its own except a ref to
 * the field. The query and the position come in as props and every input goes out through a
 * callback, so the owner has to pass the changed query back for the field to show it.
 */
import { useRef } from 'react';
import { StyleSheet, type TextInput, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { CHAT_SEARCH_LIMIT } from './find-messages';

type ChatSearchBarProps = {
  query: string;
  /**
   * How many matches there are; `index` counts from 0 and must stay below this.
   */
  count: number;
  /** Of the selected match; -1 without one. */
  index: number;
  onChange: (text: string) => void;
  /**
   * -1 goes to the match before in the list, 1 to the one after.
   */
  onMove: (step: -1 | 1) => void;
  onSubmit: () => void;
  onClose: () => void;
};

export function ChatSearchBar({ query, count, index, onChange, onMove, onSubmit, onClose }: ChatSearchBarProps) {
  const field = useRef<TextInput>(null);
  // Wraps what a button does so that the field loses the focus first, and the keyboard with it.
  // The search key doesn't go through here: with `submitBehavior` "submit" the field keeps the
  // focus.
  const leaving = (action: () => void) => () => {
    field.current?.blur();
    action();
  };
  // A query of blanks counts as none and gets the hint about what is searched, not "no matches".
  // The position is told from 1: index 4 of 5 matches reads as 5 of 5.
  const status = !query.trim()
    ? t('Текст, подписи и названия файлов')
    : count
      ? t('{0} из {1}', [index + 1, count])
      : t('Совпадений нет');
  // Touches stop at the bar, so no parent's `onTouchStart` gets them. With index -1 both arrows
  // are off; with 3 matches "previous" is off at 0 and "next" at 2.
  return (
    <View style={styles.bar} onTouchStart={event => event.stopPropagation()}>
      <View style={styles.row}>
        <View style={looks.field}>
          <Icon name="search" size={17} color={colors.muted} />
          <SectionTextInput
            ref={field}
            autoFocus
            value={query}
            placeholder={t('Поиск в переписке')}
            placeholderTextColor={colors.muted}
            accessibilityLabel={t('Поиск в переписке')}
            maxLength={CHAT_SEARCH_LIMIT}
            autoCorrect={false}
            autoCapitalize="none"
            returnKeyType="search"
            submitBehavior="submit"
            onChangeText={onChange}
            onSubmitEditing={onSubmit}
            style={[styles.input, { color: colors.ink }]}
          />
        </View>
        <BarButton
          label={t('Предыдущее совпадение')}
          icon="arrowUp"
          disabled={index <= 0}
          onPress={leaving(() => onMove(-1))}
        />
        <BarButton
          label={t('Следующее совпадение')}
          icon="arrowDown"
          disabled={index < 0 || index >= count - 1}
          onPress={leaving(() => onMove(1))}
        />
        <BarButton label={t('Закрыть поиск')} icon="close" color={colors.muted} onPress={leaving(onClose)} />
      </View>
      <View style={styles.status}>
        <SectionText accessibilityLiveRegion="polite" style={[styles.note, { color: colors.text }]}>
          {status}
        </SectionText>
        <SectionText style={[styles.note, { color: colors.muted }]}>{t('В загруженных сообщениях')}</SectionText>
      </View>
    </View>
  );
}

type BarButtonProps = { label: string; icon: IconName; color?: string; disabled?: boolean; onPress: () => void };

/**
 * A disabled button is also dimmed here, on top of being passed on as disabled.
 */
function BarButton({ label, icon, color = colors.blue, disabled = false, onPress }: BarButtonProps) {
  return (
    <IconButton
      icon={icon}
      size={19}
      color={color}
      label={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, disabled && { opacity: 0.35 }]}
    />
  );
}

/**
 * Apart from the sheet below because the background depends on the theme; what is there holds
 * sizes and layout only.
 */
const looks = themedStyles(() => ({
  field: {
    flex: 1,
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(6),
    height: chatUiSize(38),
    paddingHorizontal: chatUiSize(10),
    borderRadius: chatUiSize(14),
    backgroundColor: colors.search,
  },
}));

/**
 * The input fills the height of its field and has no padding, so the field alone sets the size.
 * `minWidth` 0 lets it shrink beside the buttons, and `flexShrink` lets both notes wrap within
 * their shared line.
 */
const styles = StyleSheet.create({
  bar: { paddingHorizontal: chatUiSize(12) },
  row: { flexDirection: 'row', alignItems: 'center' },
  input: {
    flex: 1,
    minWidth: 0,
    height: '100%',
    padding: 0,
    fontSize: chatUiSize(16),
  },
  button: { width: chatUiSize(38), height: chatUiSize(44) },
  status: { flexDirection: 'row', justifyContent: 'space-between', gap: chatUiSize(8) },
  note: { flexShrink: 1, fontSize: chatUiSize(12) },
});
