import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { HomeLogo } from '@/screens/account/look/home-logo';
import { ServerStatus } from '@/screens/shell/server-status';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type HomeHeaderProps = {
  /** On the list of contacts, which has a larger head. */
  isBoard: boolean;
  /** Shown where nobody can be added. */
  name: string;
  onHome: () => void;
  onAdd?: (() => void) | undefined;
};

export function HomeHeader({ isBoard, name, onHome, onAdd }: HomeHeaderProps) {
  useLanguage();
  useThemePreference();
  return (
    <View style={looks.header}>
      <View style={styles.row}>
        <HomeLogo home={isBoard} {...(isBoard && { size: 40 })} onPress={onHome} style={styles.logo} />
        {onAdd ? (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={t('Добавить собеседника')}
            onPress={onAdd}
            style={({ pressed }) => [looks.add, pressed && { opacity: 0.7 }]}
          >
            <Icon name="plus" size={26} color={colors.onAccent} />
          </Pressable>
        ) : (
          <SectionText numberOfLines={1} style={looks.name}>
            {name}
          </SectionText>
        )}
      </View>
      {isBoard && <SectionText style={looks.subtitle}>{t('Те, кто рядом')}</SectionText>}
      <ServerStatus onHeader {...(isBoard && { textSize: 15 })} />
    </View>
  );
}

const looks = themedStyles(() => ({
  header: { paddingHorizontal: uiSize(18), paddingTop: uiSize(10), paddingBottom: uiSize(8) },
  add: {
    width: uiSize(48),
    height: uiSize(48),
    borderRadius: uiSize(24),
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: colors.blue,
  },
  name: { maxWidth: uiSize(120), fontSize: uiSize(15), fontWeight: '600', color: colors.headerText },
  subtitle: { fontSize: uiSize(16), color: colors.headerMuted },
}));

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10), minHeight: uiSize(48) },
  logo: { flex: 1 },
});
