/*
 * Draws one saved draft as a row of the support list, in the same look as the letters below it.
 * The row keeps no state: a press hands the draft's id to the list, which reopens it.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { SavedMailboxDraft } from '@/model/letters/drafts/draft-repository';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { StillPicture } from '../../look/still-picture';
import type { RowLook } from './row-look';

/**
 * `onPress` takes the id, so one handler serves all drafts and no row needs a new one from the
 * list.
 */
type DraftRowProps = { saved: SavedMailboxDraft; look: RowLook; isLast: boolean; onPress: (id: string) => void };

/** A letter that waits to be finished. */
export const DraftRow = memo(function DraftRow({ saved: { id, draft }, look, isLast, onPress }: DraftRowProps) {
  // The first text that isn't empty names the row: a draft without a title shows its words, and
  // one with neither shows the general name.
  return (
    <Pressable
      accessibilityRole="button"
      onPress={() => onPress(id)}
      style={[look.row, isLast && look.last, styles.draft]}
    >
      <StillPicture {...look.picture} testID={`support-draft-art-${look.id}`} source={look.pictures.draft} />
      <View style={styles.words}>
        <SectionText matchIos numberOfLines={2} style={look.title}>
          {draft.title || draft.text || t('Новый конверт')}
        </SectionText>
        <SectionText matchIos style={look.status}>
          {t('Черновик')}
        </SectionText>
      </View>
    </Pressable>
  );
});

const styles = StyleSheet.create({ draft: { gap: 12 }, words: { flex: 1 } });
