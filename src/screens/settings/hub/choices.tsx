import { type ReactNode, useState } from 'react';
import { Pressable, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { choiceProps } from '@/ui/kit/pages/choice-props';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type ChoicesProps<Id extends string> = {
  title: string;
  /** The Russian text for a choice that could not be stored. */
  failure: string;
  options: readonly { id: Id; name: string }[];
  chosen: Id;
  save: (id: Id) => Promise<unknown>;
};

/** One setting, as a list of which one thing is chosen. */
export function Choices<Id extends string>({ title, failure, options, chosen, save }: ChoicesProps<Id>): ReactNode {
  useLanguage();
  useThemePreference();
  const [isSaving, setSaving] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const choose = async (id: Id) => {
    if (isSaving || id === chosen) return;
    setSaving(true);
    setFailed(false);
    await save(id).catch(() => setFailed(true));
    setSaving(false);
  };
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {title}
      </SectionText>
      <View accessibilityRole="radiogroup" accessibilityLabel={title} style={{ gap: uiSize(8) }}>
        {options.map(({ id, name }) => (
          <Pressable
            key={id}
            {...choiceProps('radio', id === chosen)}
            disabled={isSaving}
            onPress={() => void choose(id)}
            style={[looks.option, id === chosen && looks.chosen]}
          >
            <SectionText style={g.label}>{id === chosen ? `${name} ✓` : name}</SectionText>
          </Pressable>
        ))}
      </View>
      {hasFailed && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(failure)}
        </TransientNotice>
      )}
    </View>
  );
}

const looks = themedStyles(() => ({
  option: {
    justifyContent: 'center',
    minHeight: uiSize(46),
    paddingHorizontal: uiSize(14),
    borderWidth: uiSize(1),
    borderRadius: uiSize(14),
    borderColor: colors.line,
  },
  chosen: { borderColor: colors.blue, backgroundColor: colors.blueLight },
}));
