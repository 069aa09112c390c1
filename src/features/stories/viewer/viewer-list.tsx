/*
 * Draws the panel that lists who has viewed a story, each with a reaction or a check mark. The
 * caller owns all state: viewers and the chosen reaction come in, closing and refreshing go out as
 * callbacks. The list is narrowed to that reaction on each draw, and each remaining viewer gets a
 * row that looks up its own contact.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import type { StoryEngagementReport } from '@/chat/stories/views';
import { t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import type { ReactionValue } from '@/model/messages/reactions';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { PillButton } from './pill-button';
import { onPicture } from './white-text';

/**
 * The element type is taken from the report itself, so a change to the report's viewers shows up
 * here as a type error.
 */
type Viewer = StoryEngagementReport['viewers'][number];

type ViewerListProps = {
  /** Nothing as long as the server hasn't said. */
  viewers: readonly Viewer[] | undefined;
  /** Those with this reaction; with the empty one everybody. */
  shown: ReactionValue;
  onRefresh: () => void;
  onClose: () => void;
};

/** Stands above the row that opened it. */
export function ViewerList({ viewers, shown, onRefresh, onClose }: ViewerListProps) {
  // An unknown list (undefined) draws neither rows nor the "no views" line, while an empty array
  // draws that line. The line depends on the unfiltered list: with two viewers and a reaction that
  // neither chose, the scroll area stays blank.
  return (
    <View style={styles.list}>
      <View style={onPicture.row}>
        <SectionText accessibilityRole="header" style={[onPicture.text, styles.title]}>
          {shown || t('Просмотры истории')}
        </SectionText>
        <CloseButton color="#ffffff" label={t('Закрыть')} onPress={onClose} />
      </View>
      <ScrollView style={styles.names}>
        {viewers
          ?.filter(({ reaction }) => !shown || reaction === shown)
          .map(viewer => (
            <ViewerRow key={viewer.publicKey} viewer={viewer} />
          ))}
        {viewers?.length === 0 && <SectionText style={onPicture.text}>{t('Пока нет просмотров')}</SectionText>}
      </ScrollView>
      <View style={styles.refresh}>
        <PillButton label={t('Обновить')} onPress={onRefresh} />
      </View>
    </View>
  );
}

function ViewerRow({ viewer: { publicKey, reaction } }: { viewer: Viewer }) {
  // The row is a component of its own because a hook can't be called inside the map above, where
  // the number of viewers varies.
  const contact = useContact(publicKey);
  // Replaces a missing name only: an empty string would stay empty, since ?? looks for null and
  // undefined.
  const name = contact?.name ?? t('Контакт');
  return (
    <View style={[onPicture.row, styles.viewer]}>
      <Avatar name={name} photo={contact?.photo || contact?.profilePhoto} size={uiSize(36)} />
      <SectionText numberOfLines={1} style={[onPicture.text, styles.title]}>
        {name}
      </SectionText>
      <SectionText style={onPicture.text}>{reaction || '✓'}</SectionText>
    </View>
  );
}

const styles = StyleSheet.create({
  list: {
    gap: uiSize(8),
    marginBottom: uiSize(8),
    padding: uiSize(14),
    borderRadius: uiSize(20),
    backgroundColor: '#10243af2',
  },
  title: { flex: 1, fontWeight: '600' },
  names: { maxHeight: uiSize(260) },
  viewer: { minHeight: uiSize(48) },
  refresh: { alignSelf: 'center' },
});
