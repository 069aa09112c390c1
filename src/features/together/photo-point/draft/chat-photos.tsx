import { useState } from 'react';
import { Image, ScrollView, StyleSheet, View } from 'react-native';
import { within } from '@/basics/within';
import { t } from '@/core/i18n/language';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { useWindowSize } from '@/platform/window-frame';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointAction, Tick } from '../look/controls';
import { PhotoPointIcon } from '../look/icon';

type ChatPhotosProps = { entries: readonly ToolEntry[]; disabled: boolean; onChoose: (entry: ToolEntry) => void };

const MOST = 30;

/** The last photos of the chat, the newest first: people can ask about those, too. */
export function ChatPhotos({ entries, disabled, onChoose }: ChatPhotosProps) {
  const { ink, accent, line, paper } = usePhotoPointLook();
  const { width, height } = useWindowSize();
  const [selected, select] = useState('');
  const chosen = entries.find(entry => entryKey(entry) === selected);
  const rowHeight = within((Math.min(width, 600) - 72) / 2.35, 104, 170);
  return (
    <>
      <ScrollView
        testID="photo-point-chat-images"
        nestedScrollEnabled
        style={{ flexGrow: 0, maxHeight: Math.min(0.62 * height, 3 * (rowHeight + 12) + 16) }}
        contentContainerStyle={styles.list}
      >
        {entries
          .slice(-MOST)
          .reverse()
          .map(entry => {
            const key = entryKey(entry);
            const { name = t('Покажи где'), delivery } = entry.message.attachment ?? {};
            const isChosen = key === selected;
            return (
              <PhotoPointButton
                key={key}
                label={name}
                choice="radio"
                isSelected={isChosen}
                disabled={disabled}
                onPress={() => select(key)}
                style={[
                  styles.row,
                  { height: rowHeight, borderColor: isChosen ? accent : line, backgroundColor: paper },
                ]}
              >
                {delivery?.preview ? (
                  <Image source={{ uri: delivery.preview }} resizeMode="cover" style={StyleSheet.absoluteFill} />
                ) : (
                  <>
                    <PhotoPointIcon name="gallery" size={32} color={ink} />
                    <SectionText numberOfLines={1} style={{ color: ink }}>
                      {name}
                    </SectionText>
                  </>
                )}
                {isChosen && (
                  <View style={styles.tick}>
                    <Tick />
                  </View>
                )}
              </PhotoPointButton>
            );
          })}
      </ScrollView>
      <PhotoPointAction
        id="photo-point-chat-confirm"
        label={t('Выбрать')}
        primary
        disabled={disabled || !chosen}
        run={() => chosen && onChoose(chosen)}
      />
    </>
  );
}

const styles = StyleSheet.create({
  list: { gap: uiSize(12) },
  row: {
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(6),
    borderWidth: 2,
    borderRadius: uiSize(12),
    overflow: 'hidden',
  },
  tick: { position: 'absolute', top: uiSize(8), right: uiSize(8) },
});
