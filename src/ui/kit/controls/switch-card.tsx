/*
 * Shows a setting as a title with a switch and a note below. Turning the switch runs `save`
 * through `useTask`, and the switch is disabled until that ends. The title is hidden from screen
 * readers because the switch already carries it as its label.
 */
import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useTask } from '../hooks/use-task';
import { g } from '../pages/page-styles';
import { SectionText } from '../text/section-text';
import { ThemedSwitch } from './themed-switch';

/**
 * Said when a failure has no words of its own. It stays untranslated here and passes through `t`
 * only when drawn.
 */
export const SETTING_NOT_SAVED = 'Не удалось сохранить настройку. Попробуйте ещё раз.';

type SwitchCardProps = {
  /** Title and note, translated. */
  title: string;
  note: string;
  isOn: boolean;
  /** The switch moves with `isOn` alone; a failure is shown under it. */
  save: (on: boolean) => Promise<unknown>;
};

/** A setting that is on or off. */
export function SwitchCard({ title, note, isOn, save }: SwitchCardProps): ReactNode {
  const { isBusy, run } = useTask();
  // Untranslated; empty means no failure. Each new attempt empties it first.
  const [error, setError] = useState('');
  return (
    <View style={g.card}>
      <View style={g.row}>
        <SectionText aria-hidden style={[g.heading, styles.title]}>
          {title}
        </SectionText>
        <ThemedSwitch
          label={title}
          isOn={isOn}
          disabled={isBusy}
          onChange={on => void run(() => save(on), setError, SETTING_NOT_SAVED)}
        />
      </View>
      <SectionText style={g.small}>{note}</SectionText>
      {error !== '' && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {t(error)}
        </SectionText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({ title: { flex: 1 } });
