import { Pressable, StyleSheet, View } from 'react-native';
import { openSocial } from '@/chat/letters/social-runtime';
import { t } from '@/core/i18n/language';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useSocialHomePreference } from '@/ui/theme/social-home-preference';
import { SurfaceGradient } from '@/ui/theme/surface-gradient';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** Leads from the home screen to the letters, for those who want that. */
export function SocialLauncher() {
  return useSocialHomePreference() ? <AndroidSocialLauncherCard onPress={() => openSocial()} /> : null;
}

export function AndroidSocialLauncherCard({ onPress }: { onPress: () => void }) {
  const [title, invitation] = [t('Вместе'), t('Поводы поговорить с близкими')];
  return (
    <Pressable
      ref={useTutorialTarget('home-together')}
      testID="home-together-shortcut"
      accessibilityRole="button"
      accessibilityLabel={`${title}. ${invitation}`}
      onPress={onPress}
      style={looks.card}
    >
      <SurfaceGradient from={colors.surface} to={colors.blueLight} />
      <SectionText style={looks.sign}>✧</SectionText>
      <View style={styles.words}>
        <SectionText style={looks.title}>{title}</SectionText>
        <SectionText style={looks.invitation}>{invitation}</SectionText>
      </View>
      <View style={styles.badge}>
        <SectionText style={styles.arrow}>↗</SectionText>
      </View>
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: uiSize(54),
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(8),
    marginBottom: uiSize(8),
    borderRadius: uiSize(16),
    overflow: 'hidden',
  },
  sign: { color: colors.blue, fontSize: uiSize(30) },
  title: { color: colors.ink, fontFamily: 'serif', fontWeight: '700', fontSize: uiSize(15) },
  invitation: { color: colors.muted, fontFamily: 'serif', fontSize: uiSize(11) },
}));

const styles = StyleSheet.create({
  words: { flex: 1 },
  badge: {
    width: uiSize(20),
    height: uiSize(20),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(6),
    backgroundColor: '#7d93a8',
  },
  arrow: { color: '#fff', fontSize: uiSize(13), lineHeight: uiSize(16) },
});
