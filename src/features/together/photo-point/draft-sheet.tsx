import { Pressable, StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointStyle } from './look/appearance';
import { PhotoPointSurface } from './look/surface';
import { Photo } from './photo';

export type PhotoPointDraftSheetProps = {
  chat: OpenChat;
  recipientName: string;
  /** The photos of the chat. */
  entries: readonly ToolEntry[];
  /** One of them was chosen. */
  onExisting: (entry: ToolEntry) => void;
  /** A new one has been sent. */
  onSent: () => void;
  onClose: () => void;
};

/** Where people choose the photo that they ask about. */
export function PhotoPointDraftSheet({ chat, recipientName, entries, onExisting, onClose }: PhotoPointDraftSheetProps) {
  useLanguage();
  const { muted } = usePhotoPointStyle();
  return (
    <PhotoPointSurface title={t('Покажи где')} onClose={onClose}>
      <SectionText style={{ color: muted }}>{recipientName}</SectionText>
      <View style={styles.photos}>
        {entries.map(entry => (
          <Pressable
            key={entryKey(entry)}
            accessibilityRole="button"
            accessibilityLabel={entry.message.attachment?.name}
            onPress={() => onExisting(entry)}
            style={styles.cell}
          >
            <Photo chat={chat} message={entry.message} style={styles.photo} />
          </Pressable>
        ))}
      </View>
    </PhotoPointSurface>
  );
}

const styles = StyleSheet.create({
  photos: { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) },
  cell: { width: '31%' },
  photo: { aspectRatio: 1, borderRadius: uiSize(10) },
});
