/*
 * Draws the tabs from a fixed table and reports presses to the parent, which holds the current
 * tab. Two subscriptions supply the numbers for the badges: missed calls from the hub and unread
 * messages summed over the groups. Each number goes both to the visible badge and into the label
 * for screen readers.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { sumOf, unreadGroups } from '@/android/push/badge/unread-sources';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import { useHub } from '@/screens/shell/messenger-context';
import type { HomeTab } from '@/screens/shell/screen-properties';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { CountBadge } from '@/ui/kit/text/count-badge';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { missedCalls } from '../calls/missed-call-count';

type Tab = {
  tab: HomeTab;
  title: string;
  /** Read out in place of the title. */
  label?: string;
  icon: IconName;
};

/**
 * The order here is the order on the screen. Texts stay untranslated in the table and pass through
 * t on each render; translated here, they would keep the language in use when the module was
 * loaded.
 */
const tabs: readonly Tab[] = [
  { tab: 'contacts', title: 'Близкие', label: 'Чаты', icon: 'people' },
  { tab: 'calls', title: 'Звонки', icon: 'phone' },
  { tab: 'groups', title: 'Общие чаты', icon: 'chat' },
  { tab: 'settings', title: 'Настройки', icon: 'settings' },
];

type HomeTabBarProps = {
  tab: HomeTab;
  /** Called for the current tab, too. */
  onSelect: (tab: HomeTab) => void;
  /** What the window's lower edge covers. */
  bottomInset: number;
};

/**
 * The current tab is renamed because the loop below uses tab for the entry being drawn.
 */
export function HomeTabBar({ tab: current, onSelect, bottomInset }: HomeTabBarProps) {
  const missed = useHub(missedCalls);
  // sumOf turns the unread counts of the groups into the single number shown on the groups tab.
  const unread = useGroups(({ hub }) => sumOf(unreadGroups(hub)));
  return (
    <View accessibilityRole="tablist" style={[looks.bar, { paddingBottom: uiSize(10) + bottomInset }]}>
      {tabs.map(({ tab, title, label = title, icon }) => {
        const selected = tab === current;
        const color = selected ? colors.headerAccent : colors.headerMuted;
        const isMissed = tab === 'calls';
        // Only calls and groups have a count; the others get 0, which also leaves the count out of
        // the spoken label. With 3 missed calls that label reads "Звонки. Пропущенных звонков: 3"
        // in Russian.
        const count = isMissed ? missed : tab === 'groups' ? unread : 0;
        const countLabel = isMissed ? t('Пропущенных звонков: ') : t('Непрочитанных сообщений: ');
        // The hint is given only where the spoken label differs from the visible title. That is
        // the contacts tab: it is read as "Чаты", with "Близкие" as its hint. Elsewhere label
        // defaults to title, so the comparison yields undefined.
        return (
          <Pressable
            key={tab}
            accessibilityRole="tab"
            accessibilityLabel={t(label) + (count > 0 ? `. ${countLabel}${count}` : '')}
            {...hintProps(label === title ? undefined : t(title))}
            aria-selected={selected}
            onPress={() => onSelect(tab)}
            style={styles.tab}
          >
            <View>
              <Icon name={icon} size={28} color={color} />
              <CountBadge count={count} label={countLabel} missed={isMissed} />
            </View>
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

/**
 * The bar's colours come from the theme and so go through themedStyles; the styles below contain
 * no colours, and the title's colour is added while drawing.
 */
const looks = themedStyles(() => ({
  bar: {
    flexDirection: 'row',
    borderTopWidth: 1,
    borderColor: colors.line,
    backgroundColor: colors.nav,
  },
}));

const styles = StyleSheet.create({
  tab: {
    flex: 1,
    minHeight: Math.max(44, uiSize(52)),
    alignItems: 'center',
    justifyContent: 'center',
    paddingTop: uiSize(6),
    // Beside an open chat, the German word for the settings would touch the edge.
    paddingHorizontal: uiSize(3),
  },
  title: { fontSize: uiSize(12), fontWeight: '600' },
});
