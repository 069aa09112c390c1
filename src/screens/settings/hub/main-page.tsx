/*
 * Draws the entry page of the settings as groups of rows. A row with a page behind it calls
 * `onSection` with that section's key, and `SettingsPanel` then shows the page in place of this
 * one. Some rows hang on a condition: quality on access, contacts on there being any, the site on
 * language and address. `NativeDeviceSettings` and `AdminLink` decide for themselves whether they
 * draw anything.
 */
import { Pressable, StyleSheet } from 'react-native';
import { language, languageLabels, t } from '@/core/i18n/language';
import { RIVU_WEBSITE } from '@/net/deployment';
import { openLink } from '@/platform/open-link';
import { useQualityAccess } from '@/screens/calls/quality/use-quality-access';
import type { SettingsSection } from '@/screens/shell/screen-properties';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { NativeDeviceSettings } from '../device/device-settings';
import { SocialHomePreference } from '../look/together-switch';
import { NativeApplicationUpdate } from '../update/application-update';
import { ApplicationVersion } from '../update/application-version';
import { AdminLink } from './admin-link';
import { Row, RowGroup } from './settings-row';

/**
 * The page needs to know only whether there are contacts, not who they are, so it gets a flag and
 * not the list.
 */
type MainPageProps = { hasContacts: boolean; onSection: (section: SettingsSection) => void };

/** What there is to set, a row for each page. */
export function MainPage({ hasContacts, onSection }: MainPageProps) {
  // Decides about the row alone. `CallQuality` asks again for itself, so its page without access
  // shows a sentence in place of the choices.
  const canChooseQuality = useQualityAccess(true);
  return (
    <>
      <RowGroup>
        <Row
          title={t('Профиль и аккаунт')}
          detail={t('Имя, аватарка, обложка и вход в аккаунт')}
          icon="people"
          hint="profile"
          onPress={() => onSection('account')}
        />
        <Row
          title={t('Безопасность и данные')}
          detail={t('Кэш, чёрный список и настройки защиты')}
          icon="shield"
          hint="security"
          onPress={() => onSection('security')}
        />
        <Row
          title={t('Темы')}
          detail={t('Тема, фон переписки и аура сообщений')}
          icon="photo"
          hint="themes"
          onPress={() => onSection('themes')}
        />
        <Row
          title={t('Язык приложения')}
          detail={languageLabels[language()]}
          icon="chat"
          onPress={() => onSection('language')}
        />
        <Row
          title={t('Звук, звонки')}
          detail={t('Мелодии звонков, сообщения и вибрация')}
          icon="speaker"
          hint="sound"
          onPress={() => onSection('sound')}
        />
        {canChooseQuality && (
          <Row
            title={t('Качество связи')}
            detail={t('Качество звука и видео во время звонка')}
            icon="mic"
            onPress={() => onSection('quality')}
          />
        )}
        <SocialHomePreference />
      </RowGroup>
      <RowGroup>
        {hasContacts && (
          <Row
            title={t('Имена и фото')}
            detail={t('Избранные и подписи близких')}
            icon="heart"
            onPress={() => onSection('contacts')}
          />
        )}
        <Row
          title={t('Помощь и поддержка')}
          detail={t('Руководство, ответы на вопросы и связь с поддержкой')}
          icon="chat"
          onPress={() => onSection('help')}
        />
      </RowGroup>
      {language() === 'ru' && RIVU_WEBSITE !== '' && (
        <RowGroup>
          <Row
            isLink
            title={t('О проекте Rivu')}
            detail={new URL(RIVU_WEBSITE).hostname}
            icon="chat"
            onPress={() => void openLink(RIVU_WEBSITE).catch(() => {})}
          />
        </RowGroup>
      )}
      <NativeDeviceSettings />
      <AdminLink />
      <Pressable accessibilityRole="button" onPress={() => onSection('advanced')} style={styles.advanced}>
        <SectionText style={g.small}>{t('Дополнительно')}</SectionText>
        <Icon name="chevron" size={14} color={colors.muted} />
      </Pressable>
      <NativeApplicationUpdate />
      <ApplicationVersion />
    </>
  );
}

/**
 * The height of 44 is not passed through `uiSize`, unlike the gap, so a small UI scale can't
 * shrink the touch target below it.
 */
const styles = StyleSheet.create({
  advanced: { flexDirection: 'row', alignItems: 'center', alignSelf: 'center', gap: uiSize(4), minHeight: 44 },
});
