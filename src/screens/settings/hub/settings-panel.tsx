/*
 * Shows the settings one page at a time, picked by `section`. The caller owns that value: rows and
 * the back button call `onSection`, and the new section comes back as a prop. Around the page
 * stand the caller's notices, a title from the table below and, except on the main page, a way
 * back. Both the back button and a back request pass through `goUnlessAsked` before the page
 * changes.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { AccountSettings } from '@/core/formats/account-settings';
import { type Language, language, languageLabels, t } from '@/core/i18n/language';
import { saveLanguagePreference } from '@/core/i18n/language-preference';
import type { Contact } from '@/model/contacts/contact-record';
import { AccountPanel } from '@/screens/account/entry/account-panel';
import { NativeBackupEntry } from '@/screens/account/profile/backup-card';
import { ProfileCoverEditor } from '@/screens/people/covers/cover-editor';
import type { ContactActions, SettingsSection } from '@/screens/shell/screen-properties';
import { Icon } from '@/ui/kit/icons/icon';
import { Page } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { goUnlessAsked } from '@/ui/kit/windows/ask-to-discard';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { colors } from '@/ui/theme/themed-styles';
import { ProfileRecovery } from '../advanced/profile-recovery';
import { TestContacts } from '../advanced/test-contacts';
import { ThemePreferences } from '../look/theme-preferences';
import { MyStatusEntry } from '../own-card/my-status';
import { OwnCard } from '../own-card/own-card';
import { OwnName } from '../own-card/own-name';
import { SecurityData } from '../security/security-data';
import { PushSettings } from '../sound/push-settings';
import { SoundPreferences } from '../sound/sound-preferences';
import { AndroidSigningUpdatePanel } from '../update/update-panel';
import { CallQuality } from './call-quality';
import { Choices } from './choices';
import { ContactsPage } from './contacts-page';
import { GuidePage, HelpPage, InstallPage } from './help-page';
import { MainPage } from './main-page';

/**
 * Russian texts, translated when drawn. The mapped type demands an entry for each section, so a
 * new one doesn't compile without a title. The titles also name the page a back button leads to.
 */
const titles: { readonly [section in SettingsSection]: string } = {
  main: 'Настройки',
  account: 'Профиль и аккаунт',
  security: 'Безопасность и данные',
  themes: 'Темы',
  language: 'Язык приложения/language',
  sound: 'Звук, звонки',
  quality: 'Качество связи',
  contacts: 'Имена и фото',
  help: 'Помощь и поддержка',
  controls: 'Управление в Rivu',
  install: 'Помощь и поддержка',
  advanced: 'Дополнительно',
  update: 'Обновление Rivu',
};

/** Takes no room: a line may end here. */
const LINE_END = '\u200b';

type SettingsPanelProps = Pick<ContactActions, 'onUpdate'> & {
  /**
   * Two fields are read here, both for the account page: `displayName` and `mode`.
   */
  settings: AccountSettings;
  /**
   * Whether it is empty decides about the contacts row on the main page. The contacts page gets
   * the list itself.
   */
  contacts: readonly Contact[];
  /**
   * The panel never changes it by itself; without a new value from the caller the same page stays.
   */
  section: SettingsSection;
  onSection: (section: SettingsSection) => void;
  onSaveProfile: (name: string) => Promise<void>;
  /** Another number leads back to the top. */
  visit: number;
  /** Above the settings. */
  notices: ReactNode;
};

/** The settings, of which one page is open. */
export function SettingsPanel(props: SettingsPanelProps) {
  const { settings, contacts, section, onSection, onSaveProfile, onUpdate, visit, notices } = props;
  // 'controls' is opened from the help page and returns there; other sections return to 'main'.
  // 'install' has the same title as 'help' but also goes back to 'main'.
  const above = section === 'controls' ? 'help' : 'main';
  // The step is handed over as a function, so `goUnlessAsked` decides when it runs.
  const goBack = () => goUnlessAsked(() => onSection(above));
  // Off on the main page, which has nothing above it within the settings. Elsewhere a back request
  // does the same as the button.
  useBackRequest(section !== 'main', goBack);
  // A new `visit` changes the screen's name, from `settings-3` to `settings-4` for example. In the
  // title, `LINE_END` goes behind the first slash after translation, so 'Язык приложения/language'
  // may wrap there; a title without a slash stays as it is. Leaving a section unmounts its page,
  // and the local state of that page goes with it. The cast to `Language` is needed because
  // `Object.entries` types its keys as plain strings.
  return (
    <Page screen={`settings-${visit}`}>
      {notices}
      <View>
        {section !== 'main' && (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={t(above === 'main' ? 'Назад к настройкам' : titles[above])}
            onPress={goBack}
            style={styles.back}
          >
            <Icon name="back" size={20} color={colors.blue} />
            <SectionText style={[styles.backText, { color: colors.blue }]}>{t(titles[above])}</SectionText>
          </Pressable>
        )}
        <SectionText accessibilityRole="header" style={g.title}>
          {t(titles[section]).replace('/', `/${LINE_END}`)}
        </SectionText>
      </View>
      {section === 'main' && <MainPage hasContacts={contacts.length > 0} onSection={onSection} />}
      {section === 'account' && (
        <>
          <OwnName name={settings.displayName} onSave={onSaveProfile} />
          <ProfileCoverEditor />
          <OwnCard />
          <MyStatusEntry />
          <AccountPanel compact mode={settings.mode} />
        </>
      )}
      {section === 'security' && <SecurityData />}
      {section === 'themes' && <ThemePreferences />}
      {section === 'language' && (
        <Choices
          title={t('Язык приложения')}
          isTitled={false}
          failure="Не удалось сохранить язык. Попробуйте ещё раз."
          options={Object.entries(languageLabels).map(([id, name]) => ({ id: id as Language, name }))}
          chosen={language()}
          save={saveLanguagePreference}
        />
      )}
      {section === 'sound' && (
        <>
          <SoundPreferences />
          <PushSettings />
        </>
      )}
      {section === 'quality' && <CallQuality />}
      {section === 'contacts' && <ContactsPage contacts={contacts} onUpdate={onUpdate} />}
      {section === 'help' && <HelpPage onGuide={() => onSection('controls')} />}
      {section === 'controls' && <GuidePage />}
      {section === 'install' && <InstallPage />}
      {section === 'advanced' && (
        <>
          <NativeBackupEntry />
          <ProfileRecovery />
          <TestContacts />
        </>
      )}
      {section === 'update' && <AndroidSigningUpdatePanel />}
    </Page>
  );
}

/**
 * The back button is at least 44 high at any UI scale, while its gap and text follow `uiSize`. Its
 * colour is set where it is drawn, not in this sheet, which is created just once.
 */
const styles = StyleSheet.create({
  back: { flexDirection: 'row', alignItems: 'center', alignSelf: 'flex-start', gap: uiSize(6), minHeight: 44 },
  backText: { fontSize: uiSize(16), fontWeight: '600' },
});
