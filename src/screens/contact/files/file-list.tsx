/*
 * Draws the listed files in two columns, inside a box whose height is worked out from the files
 * before they are drawn. The width is measured first, then the list is mounted; its scrolling and
 * its first visible file feed the label of the day that lies above it. While fewer files are
 * listed than the filter lets through, a button at the end asks for more.
 */
import { useCallback, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';
import { ScrollDay, useScrollDay } from '@/screens/message/days/scroll-day';
import { useChatDayLabels } from '@/screens/message/days/use-day-labels';
import { passingTaps } from '@/ui/kit/keyboard/passing-taps';
import { RowList } from '@/ui/kit/pages/row-list';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { ArchiveButton } from './archive-button';
import { ArchiveFile, LINE_HEIGHT } from './archive-file';
import { type ChatFileEntry, isVisualFile } from './chat-files';
import type { FileArchive } from './use-file-archive';

/**
 * Each cell has half of it as padding, so neighbours stand one whole gap apart.
 */
const GAP = uiSize(6);
const MOST_HEIGHT = uiSize(430);
const DRAWN_AHEAD = 300;
/**
 * With both at zero a file counts as visible as soon as any part of it is, without delay.
 */
const ANY_PART = { itemVisiblePercentThreshold: 0, minimumViewTime: 0 };

type FileListProps = { archive: FileArchive; peer: string; mediaSource: ChatMediaSource | undefined };

/** Photos and videos stand two by two. Only what is near is drawn and loaded, however many there are. */
export function FileList({ archive, peer, mediaSource }: FileListProps) {
  const { listed, shown, selected, isSelecting, revealed, isBusy, loadMore } = archive;
  const { open, openMenu, reveal, askToDelete } = archive;
  const labels = useChatDayLabels();
  const scrollDay = useScrollDay(true);
  // Zero until the first layout; the list waits for it, because the height of a tile follows from
  // the width.
  const [width, setWidth] = useState(0);
  // Whatever a row shows must be among the dependencies, or rows would keep an old state; anything
  // more would redraw them for nothing.
  const draw = useCallback(
    ({ item }: { item: ChatFileEntry }) => (
      <View style={styles.cell}>
        <ArchiveFile
          file={item}
          peer={peer}
          mediaSource={mediaSource}
          day={labels.label(item.message.time)}
          isSelecting={isSelecting}
          isSelected={selected.has(item.key)}
          isRevealed={revealed === item.key}
          isBusy={isBusy}
          open={open}
          openMenu={openMenu}
          reveal={reveal}
          askToDelete={askToDelete}
        />
      </View>
    ),
    [peer, mediaSource, labels, isSelecting, selected, revealed, isBusy, open, openMenu, reveal, askToDelete],
  );
  // A further 60 makes room for the button at the end while there is more to list.
  return (
    <View
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
      style={{
        height: Math.min(MOST_HEIGHT, heightOf(listed, width) + (listed.length < shown.length ? uiSize(60) : 0)),
      }}
    >
      {width > 0 && (
        <RowList
          data={listed}
          keyExtractor={keyOf}
          renderItem={draw}
          numColumns={2}
          overrideItemLayout={takeWholeLines}
          drawDistance={DRAWN_AHEAD}
          estimatedItemSize={LINE_HEIGHT + GAP}
          maintainVisibleContentPosition={false}
          nestedScrollEnabled
          {...passingTaps}
          tabIndex={-1}
          viewabilityConfig={ANY_PART}
          onViewableItemsChanged={({ viewableItems }) => {
            // There is no first file when nothing is in view.
            const [first] = viewableItems;
            if (first) scrollDay.onOldestSeen(first.item.message.time);
          }}
          onScroll={() => {
            scrollDay.onUserScroll(true);
            scrollDay.onScroll();
          }}
          ListFooterComponent={
            listed.length < shown.length ? (
              <View style={styles.more}>
                <ArchiveButton icon="arrowDown" disabled={isBusy} onPress={loadMore}>
                  {t('Показать ещё')}
                </ArchiveButton>
              </View>
            ) : undefined
          }
          style={styles.list}
        />
      )}
      <ScrollDay day={scrollDay.shown} formatDay={labels.label} top={GAP} />
    </View>
  );
}

const keyOf = ({ key }: ChatFileEntry) => key;

/**
 * Sets the span in place: a document or voice message takes both columns, a photo or video keeps
 * its one.
 */
function takeWholeLines(layout: { span?: number }, file: ChatFileEntry): void {
  if (!isVisualFile(file)) layout.span = 2;
}

/** Until it is more than the list has room for. */
function heightOf(files: readonly ChatFileEntry[], width: number): number {
  // The 1.25 must match the aspect ratio of the tile in ArchiveFile. A width of 300 gives 300 / 2
  // / 1.25 = 120, plus the gap.
  const tile = width / 2 / 1.25 + GAP;
  let height = 0;
  let isHalf = false;
  for (const file of files) {
    // The caller caps the height at MOST_HEIGHT, so counting further would change nothing, and a
    // long chat costs no more than a short one.
    if (height > MOST_HEIGHT) break;
    // True for a tile that begins a row, which alone adds height. Three photos make two rows;
    // photo, document, photo make three, since the document ends the row that was begun.
    isHalf = isVisualFile(file) && !isHalf;
    if (!isVisualFile(file)) height += LINE_HEIGHT + GAP;
    else if (isHalf) height += tile;
  }
  return height;
}

const styles = StyleSheet.create({
  list: { flex: 1 },
  cell: { padding: GAP / 2 },
  more: { alignItems: 'center' },
});
