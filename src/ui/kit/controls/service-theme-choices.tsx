/*
 * Shows a heading and a row for each look, and stores the one that is pressed. A press goes
 * through `run` of `useTask` to the caller's `onSelect`; meanwhile the rows are disabled. The mark
 * doesn't move by itself: it follows `selected`, which the caller changes. If storing fails, a
 * notice appears below the rows.
 */
import { useState } from 'react';
import { Image, type ImageSourcePropType, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { colors, themedStyles } from '../../theme/themed-styles';
import { useTask } from '../hooks/use-task';
import { Icon } from '../icons/icon';
import { TransientNotice } from '../notices/transient-notice';
import { g } from '../pages/page-styles';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { choiceProps } from './choice-props';
import { groupProps } from './group-props';

/** How large a row is in every list of looks. */
export const themeChoiceSize = {
  alignSelf: 'stretch',
  minHeight: uiSize(50),
  paddingHorizontal: uiSize(12),
  paddingVertical: uiSize(6),
} as const;

type ServiceThemeChoicesProps<Id extends string> = {
  /**
   * Translated: it is drawn as it comes, and also names the group for a screen reader.
   */
  label: string;
  /** The label is the heading of a section, and not of a part of one. */
  sectionHeading?: boolean;
  /**
   * Joined with the id of a row: “chat” and “dark” give the testID “chat-dark”.
   */
  testPrefix: string;
  /**
   * Ids must differ, as they are the keys of the rows. A look without `artwork` gets the settings
   * icon in its place.
   */
  options: readonly { id: Id; name: string; artwork?: ImageSourcePropType }[];
  selected: Id;
  /** Stores the choice. A failure is told here. */
  onSelect: (id: Id) => Promise<unknown>;
};

/** The looks of one thing, of which one is chosen. */
export function ServiceThemeChoices<Id extends string>({
  label,
  sectionHeading,
  testPrefix,
  options,
  selected,
  onSelect,
}: ServiceThemeChoicesProps<Id>) {
  const { isBusy, run } = useTask();
  // Only tells whether the last attempt failed: the notice has a fixed sentence, whatever text
  // arrives here. `run` says the empty text before it starts, so a new press takes the old notice
  // away.
  const [failure, setFailure] = useState('');
  return (
    <View {...groupProps('radiogroup', label)} style={styles.list}>
      <SectionText
        accessibilityRole={sectionHeading ? 'header' : undefined}
        style={[looks.label, sectionHeading && styles.heading]}
      >
        {label}
      </SectionText>
      {options.map(({ id, name, artwork }) => (
        <Pressable
          key={id}
          {...choiceProps('radio', id === selected)}
          accessibilityLabel={name}
          testID={`${testPrefix}-${id}`}
          disabled={isBusy}
          onPress={() => void run(() => onSelect(id), setFailure)}
          style={[themeChoiceSize, looks.option, id === selected && looks.selected]}
        >
          <View aria-hidden style={styles.artwork}>
            {artwork ? (
              <Image source={artwork} resizeMode="cover" style={styles.picture} />
            ) : (
              <Icon name="settings" size={22} color={colors.muted} />
            )}
          </View>
          <SectionText style={looks.name}>{name}</SectionText>
          {id === selected && <Icon name="check" size={20} color={colors.blue} />}
        </Pressable>
      ))}
      {failure !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t('Не удалось сохранить тему. Попробуйте ещё раз.')}
        </TransientNotice>
      )}
    </View>
  );
}

const looks = themedStyles(() => ({
  label: { fontSize: uiSize(17), fontWeight: '700', color: colors.ink },
  option: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    borderWidth: uiSize(1),
    borderRadius: uiSize(12),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  selected: { borderColor: colors.blue },
  name: { flex: 1, fontSize: uiSize(15), color: colors.ink },
}));

/**
 * The box of the artwork is as wide as a picture, so names begin at the same place in rows that
 * have only the smaller icon.
 */
const styles = StyleSheet.create({
  list: { gap: uiSize(8) },
  heading: { fontSize: uiSize(22) },
  artwork: { width: uiSize(44), alignItems: 'center' },
  picture: { width: uiSize(44), height: uiSize(36), borderRadius: uiSize(5) },
});
