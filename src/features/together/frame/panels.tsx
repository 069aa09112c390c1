import type { ReactNode } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { ActivityService } from './activity-styles';
import { ActivityThemeChoices } from './theme-choices';

type PanelProps = { testID?: string; close: () => void; heading?: ReactNode; children?: ReactNode };

/** A card in the upper right corner, over the dimmed activity. Its content scrolls below `heading`. */
function Panel({ testID, close, heading, children }: PanelProps) {
  return (
    <View testID={testID} style={styles.shell}>
      <MenuBackdrop onDismiss={close} color="#100c104d" label={t('Закрыть')} />
      <View style={looks.card}>
        {heading}
        <ScrollView
          bounces={false}
          keyboardShouldPersistTaps="handled"
          style={styles.scroll}
          contentContainerStyle={styles.content}
        >
          {children}
        </ScrollView>
      </View>
    </View>
  );
}

type ThemeMenuProps = {
  service: ActivityService;
  close: () => void;
  /** Of the page that is shown, if it has news. */
  openUpdates: (() => void) | undefined;
};

export function ThemeMenu({ service, close, openUpdates }: ThemeMenuProps) {
  return (
    <Panel close={close}>
      {service === 'surprise' && openUpdates && (
        <Pressable
          testID="activity-events"
          accessibilityRole="button"
          onPress={() => {
            close();
            openUpdates();
          }}
          style={styles.events}
        >
          <SectionText style={looks.events}>{t('События')}</SectionText>
        </Pressable>
      )}
      <ActivityThemeChoices service={service} onSaved={close} />
    </Panel>
  );
}

/** What is new in an activity. */
export function UpdatesPanel({ close, children }: { close: () => void; children?: ReactNode }) {
  const heading = (
    <View style={styles.heading}>
      <SectionText accessibilityRole="header" style={looks.title}>
        {t('Обновления')}
      </SectionText>
      <Pressable
        testID="activity-close-updates"
        accessibilityRole="button"
        accessibilityLabel={t('Закрыть')}
        onPress={close}
        style={styles.close}
      >
        <SectionText style={looks.cross}>×</SectionText>
      </Pressable>
    </View>
  );
  return (
    <Panel testID="activity-updates-panel" close={close} heading={heading}>
      {children}
    </Panel>
  );
}

const looks = themedStyles(() => ({
  card: {
    width: '92%',
    maxWidth: uiSize(360),
    maxHeight: '95%',
    margin: uiSize(8),
    borderRadius: uiSize(16),
    overflow: 'hidden',
    backgroundColor: colors.background,
  },
  title: { flex: 1, fontSize: uiSize(18), fontWeight: '700', color: colors.ink },
  cross: { fontSize: uiSize(24), color: colors.ink },
  events: { fontWeight: '600', color: colors.ink },
}));

const styles = StyleSheet.create({
  shell: { flex: 1, alignItems: 'flex-end' },
  scroll: { flexGrow: 0 },
  content: { padding: uiSize(14), gap: uiSize(10) },
  heading: { flexDirection: 'row', alignItems: 'center', paddingLeft: uiSize(14) },
  close: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  events: { minHeight: 44, justifyContent: 'center' },
});
