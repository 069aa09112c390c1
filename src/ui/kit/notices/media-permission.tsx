import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { openAppSettings } from '@/platform/open-link';
import { requestPermission } from '@/platform/request-permission';
import { memo } from '../../theme/look';
import { colors, themedStyles } from '../../theme/themed-styles';
import { linkProps } from '../controls/link-props';
import { SectionText } from '../text/section-text';
import { androidDefaultTextStyle, uiSize } from '../text/ui-scale';

/** Asks for the camera, or with any other `kind` for the microphone. Out of sight the app asks nothing, and has no access. */
export function requestMediaPermission(kind: string): Promise<boolean> {
  return requestPermission(kind === 'camera' ? 'camera' : 'microphone');
}

// untranslated: parts of words; a notice in another language is compared by its Russian source
const ACCESS = /разреш|доступ|allow|permission|access/i;
// untranslated: as above
const DEVICE = /микрофон|камер|microphone|camera/i;

/** Whether a notice says that the camera or the microphone isn't allowed. */
export function isMediaPermissionNotice(text: string): boolean {
  return [text, t(text, [], 'ru')].some(each => ACCESS.test(each) && DEVICE.test(each));
}

/** Opens the app's page in the system's settings; fails where there is none. */
export function openMediaSettings(): Promise<void> {
  return openAppSettings();
}

/** The way to the settings, or a word on how to find them. */
export const MediaPermissionHelp = memo(function MediaPermissionHelp() {
  const [isLost, setIsLost] = useState(false);
  const open = () => void openMediaSettings().catch(() => setIsLost(true));
  return (
    <View style={styles.help}>
      <Pressable {...linkProps(open)} style={styles.link}>
        <SectionText style={[androidDefaultTextStyle, looks.link]}>{t('Открыть настройки приложения')}</SectionText>
      </Pressable>
      {isLost && (
        <SectionText style={looks.way}>
          {t('В настройках приложения включите «Микрофон» и «Камера», затем вернитесь в приложение.')}
        </SectionText>
      )}
    </View>
  );
});

const looks = themedStyles(() => ({
  link: { color: colors.blue },
  way: { fontSize: uiSize(14), lineHeight: uiSize(20), color: colors.muted },
}));

const styles = StyleSheet.create({
  help: { gap: uiSize(8), paddingVertical: uiSize(8) },
  link: { minHeight: uiSize(40), justifyContent: 'center' },
});
