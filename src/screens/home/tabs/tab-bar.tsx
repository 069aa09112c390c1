import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { HomeTab } from '@/screens/shell/screen-properties';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type TabLook = { tab: HomeTab; title: string; icon: IconName };

/** A tab whose screen isn't there yet is missing. */
const tabs: readonly TabLook[] = [
  { tab: 'Чаты', title: 'Близкие', icon: 'people' },
  { tab: 'Настройки', title: 'Настройки', icon: 'settings' },
];

type HomeTabBarProps = {
  tab: HomeTab;
  /** Called for the current tab, too. */
  onSelect: (tab: HomeTab) => void;
  /** What the window's lower edge covers. */
  bottomInset: number;
};

export function HomeTabBar({ tab: current, onSelect, bottomInset }: HomeTabBarProps) {
  useLanguage();
  useThemePreference();
  return (
    <View accessibilityRole="tablist" style={[looks.bar, { paddingBottom: uiSize(10) + bottomInset }]}>
      {tabs.map(({ tab, title, icon }) => {
        const selected = tab === current;
        const color = selected ? colors.headerAccent : colors.headerMuted;
        return (
          <Pressable
            key={tab}
            accessibilityRole="tab"
            accessibilityLabel={t(tab)}
            aria-selected={selected}
            onPress={() => onSelect(tab)}
            style={styles.tab}
          >
            <Icon name={icon} size={28} color={color} />
            <SectionText
              numberOfLines={1}
              adjustsFontSizeToFit
              minimumFontScale={0.8}
              style={[styles.title, { color }]}
            >
              {t(title)}
            </SectionText>
          </Pressable>
        );
      })}
    </View>
  );
}

const looks = themedStyles(() => ({
  bar: {
    flexDirection: 'row',
    borderTopWidth: 1,
    borderColor: colors.line,
    backgroundColor: colors.nav,
  },
}));

const styles = StyleSheet.create({
  tab: { flex: 1, minHeight: uiSize(52), alignItems: 'center', justifyContent: 'center', paddingTop: uiSize(6) },
  title: { fontSize: uiSize(12), fontWeight: '600' },
});
