/*
 * Builds a settings page from an account panel, three lists of choices and the entry protection
 * preference. The current language, theme and aura are read through subscriptions and passed down
 * to a generic radio group along with the function that stores each. The group never marks a
 * choice by itself: it calls save, and the mark moves once the subscribed value comes back
 * changed. It keeps only whether a save is running and whether the last one failed.
 */
import { type ReactNode, useState, useSyncExternalStore } from 'react';
import { Pressable, View } from 'react-native';
import { type Language, languageLabels, t } from '@/core/i18n/language';
import { saveLanguagePreference } from '@/core/i18n/language-preference';
import { useLanguage } from '@/core/i18n/use-language';
import { AccountPanel } from '@/screens/account/entry/account-panel';
import { EntryProtectionPreference } from '@/screens/shell/entry-protection-card';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { choiceProps } from '@/ui/kit/pages/choice-props';
import { Page } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { chatAuraPreference, saveChatAuraPreference, watchChatAuraPreference } from '@/ui/theme/chat-aura-preference';
import { chatAuras } from '@/ui/theme/chat-auras';
import { saveThemePreference, useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { themes } from '@/ui/theme/themes';

/** What can be set so far. */
export function PlainSettings({ mode, children }: { mode: string; children?: ReactNode }) {
  const language = useLanguage();
  const theme = useThemePreference();
  // The aura lives outside React, so it is read through a subscribe function and a snapshot
  // function; the third argument is the snapshot for server rendering, here the same function.
  const aura = useSyncExternalStore(watchChatAuraPreference, chatAuraPreference, chatAuraPreference);
  return (
    <Page screen="settings">
      {children}
      <AccountPanel mode={mode} />
      <Choices
        title={t('Язык приложения')}
        failure="Не удалось сохранить язык. Попробуйте ещё раз."
        options={Object.entries(languageLabels).map(([id, name]) => ({ id: id as Language, name }))}
        chosen={language}
        save={saveLanguagePreference}
      />
      <Choices
        title={t('Оформление')}
        failure="Не удалось сохранить тему. Попробуйте ещё раз."
        options={themes.map(({ id, name }) => ({ id, name: t(name) }))}
        chosen={theme}
        save={saveThemePreference}
      />
      <Choices
        title={t('Аура чата')}
        failure="Не удалось сохранить ауру чата. Попробуйте ещё раз."
        options={chatAuras.map(({ id, name }) => ({ id, name: t(name) }))}
        chosen={aura}
        save={saveChatAuraPreference}
      />
      <EntryProtectionPreference />
    </Page>
  );
}

/**
 * Id ties the options, the chosen value and save together, so the compiler refuses a theme's id
 * where a language is stored.
 */
type ChoicesProps<Id extends string> = {
  title: string;
  /** The Russian text for a choice that could not be stored. */
  failure: string;
  /**
   * Names arrive ready to show, whereas failure is translated only when drawn. Ids serve as React
   * keys and must be unique within a group.
   */
  options: readonly { id: Id; name: string }[];
  chosen: Id;
  /**
   * Must reject when storing fails: the resolved value is ignored, so a failure reported that way
   * would go unnoticed.
   */
  save: (id: Id) => Promise<unknown>;
};

function Choices<Id extends string>({ title, failure, options, chosen, save }: ChoicesProps<Id>): ReactNode {
  // The result is not needed; the hook ties this component to the language, on which the
  // translated failure text depends.
  useLanguage();
  const [isSaving, setSaving] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const choose = async (id: Id) => {
    // Pressing the chosen option stores nothing, and no second save starts while the group shows
    // one running.
    if (isSaving || id === chosen) return;
    setSaving(true);
    // Removes the message of an earlier attempt, so that a notice seen afterwards belongs to this
    // one.
    setFailed(false);
    // The rejection is turned into state here, so the next line still runs and the options can be
    // pressed again. It also means that choose does not reject on a failed save, which lets
    // onPress discard its promise.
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
