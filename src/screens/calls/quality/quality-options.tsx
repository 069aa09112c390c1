/*
 * Draws a radio group that keeps no choice of its own: a press hands the mode to `save`, and the
 * mark moves when the parent passes a new `chosen`. While the task is busy the whole group is
 * disabled, so a second save can't be started from here. A failed save, or an error from the
 * parent, shows as an alert below the group.
 */
import { useState } from 'react';
import { Pressable, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { groupProps } from '@/ui/kit/controls/group-props';
import { useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type QualityOptionsProps<Mode extends string> = {
  /** Translated, as all texts of `options`. */
  label: string;
  /**
   * `mode` is also the React key of its row, so it must not occur twice.
   */
  options: readonly { readonly mode: Mode; readonly title: string; readonly detail: string }[];
  chosen: Mode;
  save: (mode: Mode) => Promise<void>;
  /** What else went wrong, in Russian. */
  error?: string | undefined;
};

/** How good something of a call is to be: one of several. */
export function QualityOptions<Mode extends string>(props: QualityOptionsProps<Mode>) {
  const { label, options, chosen, save, error } = props;
  const { isBusy, run } = useTask();
  const [failure, setFailure] = useState('');
  // The failure's own text isn't shown; it just tells that saving went wrong, and a fixed sentence
  // takes its place. That sentence wins over `error`. Both are translated where they are drawn, so
  // `error` must come untranslated, unlike `label` and the options.
  const notice = failure ? 'Не удалось сохранить выбор. Попробуйте ещё раз.' : error;
  return (
    <>
      <View {...groupProps('radiogroup', label)} style={{ gap: uiSize(8) }}>
        {options.map(({ mode, title, detail }) => (
          <Pressable
            key={mode}
            {...choiceProps('radio', mode === chosen)}
            accessibilityLabel={`${title}, ${detail}`}
            disabled={isBusy}
            onPress={() => void run(() => save(mode), setFailure)}
            style={[looks.option, mode === chosen && looks.chosen]}
          >
            <SectionText style={g.label}>{title}</SectionText>
            <SectionText style={g.small}>{detail}</SectionText>
          </Pressable>
        ))}
      </View>
      {notice && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(notice)}
        </TransientNotice>
      )}
    </>
  );
}

const looks = themedStyles(() => ({
  option: {
    justifyContent: 'center',
    minHeight: uiSize(50),
    paddingVertical: uiSize(8),
    paddingHorizontal: uiSize(14),
    borderWidth: uiSize(1),
    borderRadius: uiSize(14),
    borderColor: colors.line,
  },
  chosen: { borderColor: colors.blue, backgroundColor: colors.blueLight },
}));
