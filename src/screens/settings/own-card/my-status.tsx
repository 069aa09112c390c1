/*
 * Draws the entry to the user's own statuses. Its ring and its second line both depend on the
 * number of own statuses, while a press calls the same function whether there are some or none.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { useStatuses } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { STORY_GREEN } from '@/ui/kit/people/ring-look';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

/** Leads to the own statuses, and says whether there are any. */
export function MyStatusEntry() {
  // Until ready is true the entry can't be pressed and stays at half opacity, the same look as
  // during a press.
  const { ready, ownCount, openOwn } = useStatuses();
  // With ownCount 0 the ring is blue and the text invites to share; from 1 on the ring is green
  // and the text speaks of the 24 hours.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('Мой статус')}
      disabled={!ready}
      onPress={openOwn}
      style={({ pressed }) => [g.card, g.row, (pressed || !ready) && styles.faded]}
    >
      <View style={[styles.ring, { borderColor: ownCount > 0 ? STORY_GREEN : colors.blue }]}>
        <Icon name="photo" size={22} color={colors.ink} />
      </View>
      <View style={g.flex}>
        <SectionText style={g.label}>{t('Мой статус')}</SectionText>
        <SectionText style={g.small}>
          {t(ownCount > 0 ? 'Фото и видео на 24 часа' : 'Поделиться фото или видео')}
        </SectionText>
      </View>
      <Icon name="plus" size={20} color={colors.muted} />
    </Pressable>
  );
}

/**
 * The radius of 22 is half of the side of 44, which makes the ring a circle.
 */
const styles = StyleSheet.create({
  ring: {
    width: uiSize(44),
    height: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: uiSize(2),
    borderRadius: uiSize(22),
  },
  faded: { opacity: 0.5 },
});
