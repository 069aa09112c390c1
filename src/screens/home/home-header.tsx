/*
 * Draws the head of the home screen: a row with the logo and either the “+” button or the
 * account's name, and below it the state of the server. Two props choose the shape: `isBoard`
 * enlarges the logo and the status text and adds a subtitle, while `onAdd` decides between button
 * and name. The status button needs both. The component keeps no state of its own and hands
 * presses to its callbacks.
 */
import { StyleSheet, View } from 'react-native';
import type { AccountSettings } from '@/core/formats/account-settings';
import { t } from '@/core/i18n/language';
import type { TutorialHintId } from '@/model/tutorial/tutorial-preference';
import { useAccountRecord } from '@/screens/account/entry/use-account-record';
import { ServerStatus } from '@/screens/shell/server-status';
import { useTutorialSession, useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { HomeLogo } from '@/ui/kit/brand/home-logo';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { MyStatusButton } from './my-status-button';

/** Never less than a finger hits well. */
const ADD_SIZE = Math.max(44, uiSize(48));

type HomeHeaderProps = {
  settings: AccountSettings;
  /** On the list of contacts, which has a larger head. */
  isBoard: boolean;
  onHome: () => void;
  /** What the “+” is for, translated, and the hint that tells more. */
  addLabel: string;
  addHint: TutorialHintId;
  /** Where nobody can be added, the name of the account stands in its place. */
  onAdd: (() => void) | undefined;
};

export function HomeHeader({ settings, isBoard, onHome, addLabel, addHint, onAdd }: HomeHeaderProps) {
  const account = useAccountRecord(settings.mode, false);
  // A record that is undefined and one that is still 'unread' count the same: the tutorial session
  // gets false, and the place of the name stays empty, because React draws nothing for `false`.
  const hasAccount = account !== undefined && account !== 'unread';
  useTutorialSession(hasAccount);
  // Called even when no “+” is drawn, since hooks must run in the same order on each render; the
  // ref is then simply not attached.
  const addTarget = useTutorialTarget(addHint);
  return (
    <View style={looks.header}>
      <View style={styles.row}>
        <HomeLogo onHeader home={isBoard} {...(isBoard && { size: 40 })} onPress={onHome} style={styles.logo} />
        {isBoard && onAdd && <MyStatusButton />}
        {onAdd ? (
          <IconButton
            ref={addTarget}
            icon="plus"
            size={26}
            color={colors.onAccent}
            label={addLabel}
            onPress={onAdd}
            style={({ pressed }) => [looks.add, pressed && styles.pressed]}
          />
        ) : (
          <SectionText numberOfLines={1} style={looks.name}>
            {hasAccount && settings.displayName}
          </SectionText>
        )}
      </View>
      {isBoard && <SectionText style={looks.subtitle}>{t('Те, кто рядом')}</SectionText>}
      <ServerStatus onHeader {...(isBoard && { textSize: 15 })} />
    </View>
  );
}

/**
 * What takes a colour from the theme is built inside this function; sizes that no theme changes
 * are in `styles` below.
 */
const looks = themedStyles(() => ({
  header: {
    paddingHorizontal: uiSize(18),
    paddingTop: uiSize(10),
    paddingBottom: uiSize(8),
    backgroundColor: colors.header,
  },
  add: { width: ADD_SIZE, height: ADD_SIZE, borderRadius: ADD_SIZE / 2, backgroundColor: colors.blue },
  name: { maxWidth: uiSize(120), fontSize: uiSize(15), fontWeight: '600', color: colors.headerText },
  subtitle: { fontSize: uiSize(16), color: colors.headerMuted },
}));

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10), minHeight: uiSize(48) },
  logo: { flex: 1 },
  pressed: { opacity: 0.7 },
});
