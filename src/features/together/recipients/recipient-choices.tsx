/*
 * Draws the sources as chips in two sections, contacts and group chats, told apart by whether the
 * chat has a `summary`. The selection belongs to the caller: a press works out the next ids with
 * `toggleTogetherRecipient` and hands them to `onChange`, and nothing looks different until a new
 * `selected` comes in. Each chip decides for itself from the whole selection whether it is chosen
 * or disabled.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import { togetherRecipientDisabled, toggleTogetherRecipient } from './recipients';
import type { TogetherSource } from './sources';

type RecipientChoicesProps = {
  choices: readonly TogetherSource[];
  /** Their ids. */
  selected: readonly string[];
  onChange: (ids: string[]) => void;
  disabled?: boolean;
  /** Several contacts can be chosen. */
  multiple?: boolean;
  /**
   * Limits contacts only: a chat with a `summary` is never held back by it. Left out, there is no
   * limit.
   */
  maxSelected?: number;
};

/** Where people choose with whom they do something: a group, or contacts. */
export function TogetherRecipientChoices(props: RecipientChoicesProps) {
  // `multiple` and `maxSelected` aren't taken out here, because they reach each chip through the
  // spread of `props`.
  const { choices, selected, onChange, disabled = false } = props;
  const { muted, accent } = warmTogetherPalette();
  // The two filters are opposites, so each choice lands in exactly one section. A section without
  // chats isn't drawn, nor is its header.
  const sections = [
    { id: 'together-contact-choices', title: t('Контакты'), chats: choices.filter(({ chat }) => !chat.summary) },
    { id: 'together-group-choices', title: t('Общие чаты'), chats: choices.filter(({ chat }) => chat.summary) },
  ];
  return (
    <View style={styles.sections}>
      {sections.map(
        ({ id, title, chats }) =>
          chats.length > 0 && (
            <View key={id} testID={id} style={styles.section}>
              <SectionText accessibilityRole="header" style={[styles.title, { color: muted }]}>
                {title}
              </SectionText>
              <View style={styles.chips}>
                {chats.map((chat, place) => (
                  <Chip
                    key={chat.id}
                    {...props}
                    source={chat}
                    isWide={place === chats.length - 1 && chats.length % 2 === 1}
                  />
                ))}
              </View>
            </View>
          ),
      )}
      {selected.length > 0 && (
        <Pressable
          testID="together-clear-recipients"
          accessibilityRole="button"
          disabled={disabled}
          onPress={() => onChange([])}
          style={styles.clear}
        >
          <SectionText style={[styles.clearText, { color: accent }]}>{t('Снять выбор')}</SectionText>
        </Pressable>
      )}
    </View>
  );
}

/**
 * `isWide` is set for the last chip of an odd number: of three chips, the one at place 2 gets a
 * row to itself.
 */
type ChipProps = RecipientChoicesProps & { source: TogetherSource; isWide: boolean };

function Chip({ source, isWide, selected, onChange, disabled, multiple = true, maxSelected }: ChipProps) {
  const { mint, paper, accent, line, ink } = warmTogetherPalette();
  const { id, name, chat, participants, writable } = source;
  const isChosen = selected.includes(id);
  // With `maxSelected` 2 and two contacts selected, this is true for every contact chip. The two
  // chosen ones can still be pressed, since `isDisabled` also asks for `!isChosen`, so one can be
  // given up for another.
  const isFull = maxSelected !== undefined && !chat.summary && selected.length >= maxSelected;
  // A chat that can't be written in is disabled even while it is chosen. The button that clears
  // the selection doesn't depend on this.
  const isDisabled =
    disabled || !writable || togetherRecipientDisabled(selected, id, multiple) || (isFull && !isChosen);
  // The photo is that of the participant whose key is the chat's `peer`. When nobody matches, the
  // avatar gets `undefined`.
  const photo = participants.find(({ publicKey }) => publicKey === chat.peer)?.photo;
  return (
    <Pressable
      testID={`together-recipient-${id}`}
      {...choiceProps(multiple && !chat.summary ? 'checkbox' : 'radio', isChosen)}
      disabled={isDisabled}
      onPress={() => onChange(toggleTogetherRecipient(selected, id, multiple))}
      style={[
        styles.chip,
        isWide && styles.wide,
        isDisabled && styles.faded,
        isChosen
          ? { backgroundColor: mint, borderColor: accent, borderWidth: 2 }
          : { backgroundColor: paper, borderColor: line },
      ]}
    >
      <Avatar name={name} photo={photo} size={24} />
      <SectionText numberOfLines={2} style={[styles.name, { color: ink }]}>
        {name}
      </SectionText>
      {isChosen && <SectionText style={{ color: accent }}>✓</SectionText>}
    </Pressable>
  );
}

/**
 * Two chips of 46% share a row and leave 8% for the gap, and `flexGrow` fills what remains. A
 * third doesn't fit and wraps. `wide` overrides the basis, so it must come after `chip` in the
 * style list.
 */
const styles = StyleSheet.create({
  sections: { gap: uiSize(14) },
  section: { gap: uiSize(8) },
  title: { fontSize: uiSize(13), fontWeight: '600' },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    flexBasis: '46%',
    flexGrow: 1,
    gap: uiSize(8),
    minHeight: uiSize(36),
    paddingHorizontal: uiSize(10),
    paddingVertical: uiSize(5),
    borderWidth: 1,
    borderRadius: uiSize(18),
  },
  wide: { flexBasis: '100%' },
  faded: { opacity: 0.45 },
  name: { flex: 1, fontSize: uiSize(13), lineHeight: uiSize(17) },
  clear: { alignSelf: 'flex-end', minHeight: uiSize(36), justifyContent: 'center' },
  clearText: { fontSize: uiSize(12) },
});
