import { StyleSheet } from 'react-native';
import { useStatuses } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { useContacts } from '@/model/contacts/use-account';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { STORY_GREEN } from '@/ui/kit/people/ring-look';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

const SIZE = Math.max(44, uiSize(46));

/** From the contacts to the camera: whatever it takes, they all can see for a day. Who has none yet has no use for it. */
export function MyStatusButton() {
  const { ready, createStory } = useStatuses();
  const target = useTutorialTarget('story', ready);
  const hasContacts = useContacts().value?.some(({ service }) => !service);
  if (!hasContacts) return null;
  return (
    <IconButton
      ref={target}
      icon="photo"
      color={colors.headerText}
      label={t('Мой статус')}
      disabled={!ready}
      onPress={createStory}
      style={({ pressed }) => [styles.button, (pressed || !ready) && styles.faded]}
    />
  );
}

const styles = StyleSheet.create({
  button: { width: SIZE, height: SIZE, borderRadius: SIZE / 2, borderWidth: uiSize(2), borderColor: STORY_GREEN },
  faded: { opacity: 0.6 },
});
