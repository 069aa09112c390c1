import { type ReactNode, useSyncExternalStore } from 'react';
import { type Language, languageLabels, t } from '@/core/i18n/language';
import { saveLanguagePreference } from '@/core/i18n/language-preference';
import { useLanguage } from '@/core/i18n/use-language';
import { AccountPanel } from '@/screens/account/entry/account-panel';
import { DefaultChatWallpaper } from '@/screens/chat/wallpaper/wallpaper-editor';
import { ProfileCoverEditor } from '@/screens/people/covers/cover-editor';
import { MyStatusEntry } from '@/screens/settings/own-card/my-status';
import { OwnProfileEntry } from '@/screens/settings/own-card/own-profile';
import { AndroidSigningUpdatePanel } from '@/screens/settings/update/update-panel';
import { EntryProtectionPreference } from '@/screens/shell/entry-protection-card';
import { HintPreference } from '@/screens/shell/hint-switch';
import { TutorialTarget } from '@/screens/shell/tutorial-targets';
import { Page } from '@/ui/kit/pages/page';
import { chatAuraPreference, saveChatAuraPreference, watchChatAuraPreference } from '@/ui/theme/chat-aura-preference';
import { chatAuras } from '@/ui/theme/chat-auras';
import { saveThemePreference, useThemePreference } from '@/ui/theme/theme-preference';
import { themes } from '@/ui/theme/themes';
import { CallQuality } from './call-quality';
import { Choices } from './choices';

type SettingsPanelProps = {
  /** The way of the profile's connection. */
  mode: string;
  /** Another number leads back to the top. */
  visit: number;
  /** Above the settings. */
  notices: ReactNode;
};

/** What can be set so far. */
export function SettingsPanel({ mode, visit, notices }: SettingsPanelProps) {
  const language = useLanguage();
  const theme = useThemePreference();
  const aura = useSyncExternalStore(watchChatAuraPreference, chatAuraPreference, chatAuraPreference);
  return (
    <Page screen={`settings-${visit}`}>
      {notices}
      <AndroidSigningUpdatePanel />
      <TutorialTarget id="profile">
        <OwnProfileEntry />
      </TutorialTarget>
      <ProfileCoverEditor />
      <MyStatusEntry />
      <AccountPanel mode={mode} />
      <Choices
        title={t('Язык приложения')}
        failure="Не удалось сохранить язык. Попробуйте ещё раз."
        options={Object.entries(languageLabels).map(([id, name]) => ({ id: id as Language, name }))}
        chosen={language}
        save={saveLanguagePreference}
      />
      <TutorialTarget id="themes">
        <Choices
          title={t('Оформление')}
          failure="Не удалось сохранить тему. Попробуйте ещё раз."
          options={themes.map(({ id, name }) => ({ id, name: t(name) }))}
          chosen={theme}
          save={saveThemePreference}
        />
      </TutorialTarget>
      <Choices
        title={t('Аура чата')}
        failure="Не удалось сохранить ауру чата. Попробуйте ещё раз."
        options={chatAuras.map(({ id, name }) => ({ id, name: t(name) }))}
        chosen={aura}
        save={saveChatAuraPreference}
      />
      <HintPreference replay />
      <DefaultChatWallpaper />
      <CallQuality />
      <EntryProtectionPreference />
    </Page>
  );
}
