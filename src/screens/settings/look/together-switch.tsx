/*
 * Shows a switch that decides whether the social part appears on the home screen. The switch takes
 * its position from the stored preference and not from a state of its own, so a press goes to the
 * store first and comes back through the hook.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SETTING_NOT_SAVED } from '@/ui/kit/controls/switch-card';
import { ThemedSwitch } from '@/ui/kit/controls/themed-switch';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { FailureNotice } from '@/ui/kit/notices/failure-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { socialHomePreference, useSocialHomePreference } from '@/ui/theme/social-home-preference';
import { rowLooks } from '../hub/settings-row';

/** Whether the home screen leads to letters and to all else that people do together. */
export function SocialHomePreference() {
  const isOn = useSocialHomePreference();
  const [notice, say] = useNotice();
  const { isBusy, run } = useTask();
  // The preference is saved as text, the opposite of what is shown: with the switch on, 'false' is
  // stored. Whatever the error was, the user reads SETTING_NOT_SAVED.
  const change = () =>
    run(
      () => socialHomePreference.save(isOn ? 'false' : 'true'),
      say,
      () => SETTING_NOT_SAVED,
    );
  // The texts are hidden from screen readers because the switch carries a label of its own, which
  // would otherwise be doubled.
  return (
    <View>
      <View style={rowLooks.row}>
        <View aria-hidden style={g.flex}>
          <SocialTitle />
          <SectionText style={g.small}>{t('Показывать на главной странице')}</SectionText>
        </View>
        <ThemedSwitch
          label={t('Вместе на главной странице')}
          isOn={isOn}
          disabled={isBusy}
          onChange={() => void change()}
        />
      </View>
      <FailureNotice notice={notice} />
    </View>
  );
}

function SocialTitle() {
  return <SectionText style={styles.title}>{t('Вместе')}</SectionText>;
}

/**
 * The colour is fixed here and doesn't follow the theme.
 */
const styles = StyleSheet.create({
  title: { color: '#127de3', fontSize: uiSize(21), fontWeight: '900', letterSpacing: uiSize(-0.4) },
});
