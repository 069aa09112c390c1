/*
 * Draws one setting as a group of radio rows and stores a pick through the caller's `save`. It
 * keeps no copy of the choice: `chosen` comes from the caller, so the mark moves only when the
 * caller renders with a new value. While a save runs the rows are disabled, and a failure puts a
 * notice below them.
 */
import { type ReactNode, useState } from 'react';
import { Pressable, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { isConnectionNotice } from '@/core/i18n/readable-errors';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { groupProps } from '@/ui/kit/controls/group-props';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { themeChoiceSize } from '@/ui/kit/controls/service-theme-choices';
import { useTask } from '@/ui/kit/hooks/use-task';
import { Icon } from '@/ui/kit/icons/icon';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** One thing to choose. All its texts are translated. */
export type Choice<Id extends string> = {
  /**
   * Serves as the React key and is compared with `chosen`, so it must be unique among the options.
   */
  id: Id;
  name: string;
  /** Before the name. */
  picture?: ReactNode;
  /** A word or two behind the name. */
  note?: string | undefined;
  /** A sentence below it. */
  description?: string;
};

/**
 * `Id` ties the options, the chosen value and `save` to the same set of ids.
 */
type ChoicesProps<Id extends string> = {
  /** Translated. Where the page has said it already, it is only read out. */
  title: string;
  /**
   * Counts as true when left out. The language page passes false.
   */
  isTitled?: boolean;
  /** Below the title, translated. */
  text?: string;
  /** The Russian text for a choice that could not be stored. */
  failure: string;
  options: readonly Choice<Id>[];
  /**
   * A value that matches no option leaves every row unmarked.
   */
  chosen: Id;
  /**
   * Its resolved value is not read here. It reports a failure by rejecting.
   */
  save: (id: Id) => Promise<unknown>;
  /** Below the choices. */
  children?: ReactNode;
};

/** One setting, as a list of which one thing is chosen. */
export function Choices<Id extends string>(props: ChoicesProps<Id>): ReactNode {
  const { title, isTitled = true, text, failure, options, chosen, save, children } = props;
  const { isBusy, run } = useTask();
  // Holds what the task reports, not always what is shown: a connection notice appears as it is,
  // any other message is replaced by `failure`, so a raw error text doesn't reach the user.
  const [error, setError] = useState('');
  // Pressing the row that is already chosen saves nothing: with 'ru' chosen, a press on 'ru' ends
  // at the comparison. The same comparison sets the radio state, the border and the check mark, so
  // they can't disagree.
  return (
    <View style={g.card}>
      {isTitled && (
        <SectionText accessibilityRole="header" style={g.heading}>
          {title}
        </SectionText>
      )}
      {text && <SectionText style={g.small}>{text}</SectionText>}
      <View {...groupProps('radiogroup', title)} style={{ gap: uiSize(8) }}>
        {options.map(({ id, name, picture, note, description }) => (
          <Pressable
            key={id}
            {...choiceProps('radio', id === chosen)}
            accessibilityLabel={name}
            {...hintProps(description)}
            disabled={isBusy}
            onPress={() => id !== chosen && void run(() => save(id), setError)}
            style={[themeChoiceSize, looks.option, id === chosen && looks.chosen]}
          >
            {picture}
            <View style={g.flex}>
              <SectionText style={looks.name}>{name}</SectionText>
              {description && <SectionText style={looks.description}>{description}</SectionText>}
            </View>
            {note && <SectionText style={looks.description}>{note}</SectionText>}
            {id === chosen && <Icon name="check" size={20} color={colors.blue} />}
          </Pressable>
        ))}
      </View>
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(isConnectionNotice(error) ? error : failure)}
        </TransientNotice>
      )}
      {children}
    </View>
  );
}

/**
 * Given as a function, so colours and sizes are read when `themedStyles` calls it. `chosen`
 * follows `option` in a row's style list and overrides just the border colour and background; the
 * border width stays, so a row keeps its size when picked.
 */
const looks = themedStyles(() => ({
  option: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    borderWidth: uiSize(1),
    borderRadius: uiSize(14),
    borderColor: colors.line,
  },
  chosen: { borderColor: colors.blue, backgroundColor: colors.blueLight },
  name: { fontSize: uiSize(16), fontWeight: '600', color: colors.ink },
  description: { fontSize: uiSize(13), lineHeight: uiSize(18), color: colors.muted },
}));
