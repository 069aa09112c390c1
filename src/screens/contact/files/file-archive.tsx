import { LegendList } from '@legendapp/list/react-native';
import { useCallback, useState } from 'react';
import { ActivityIndicator, Pressable, ScrollView, StyleSheet, View, type ViewProps } from 'react-native';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';
import { ScrollDay, useScrollDay } from '@/screens/message/days/scroll-day';
import { useChatDayLabels } from '@/screens/message/days/use-day-labels';
import { Icon } from '@/ui/kit/icons/icon';
import { passingTaps } from '@/ui/kit/keyboard/passing-taps';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { ArchiveButton } from './archive-button';
import { ArchiveFile, LINE_HEIGHT } from './archive-file';
import { type ChatFileEntry, type ChatFileFilter, isVisualFile, sizeOfFiles } from './chat-files';
import { ChatFileMenu } from './file-menu';
import { type ChatFileHost, type FileArchive, useChatFileArchive } from './use-file-archive';

const GAP = uiSize(6);
const MOST_HEIGHT = uiSize(430);
const DRAWN_AHEAD = 300;
const ANY_PART = { itemVisiblePercentThreshold: 0, minimumViewTime: 0 };

const FILTERS: readonly { id: ChatFileFilter; name: string }[] = [
  { id: 'all', name: 'Все' },
  { id: 'media', name: 'Фото и видео' },
  { id: 'file', name: 'Документы' },
  { id: 'voice', name: 'Голосовые' },
];

type ChatFileArchiveProps = ChatFileHost & {
  files: readonly ChatFileEntry[];
  /** The contact whose chat it is. */
  peer: string;
  onOpen: (file: ChatFileEntry) => void;
};

/** All files of a chat: to look at, and to pass on, save or delete. */
export function ChatFileArchive({ files, peer, onOpen, ...host }: ChatFileArchiveProps) {
  useLanguage();
  useThemePreference();
  const archive = useChatFileArchive(files, host, onOpen);
  const { filter, shown, picked, toDelete, isSelecting, isAsking, isBusy, menuFile } = archive;
  const error = archive.errorText || host.filesError;
  const room = useTallest(files.length);
  return (
    <View style={styles.panel}>
      <ChatFileFilters value={filter} onChange={archive.setFilter} />
      <View style={styles.summary}>
        <SectionText accessibilityLiveRegion="polite" style={looks.count}>
          {isSelecting ? `${t('Выбрано:')} ${picked.length}` : `${shown.length} · ${fileSize(sizeOfFiles(shown))}`}
        </SectionText>
        {isSelecting ? (
          <ArchiveButton icon="close" disabled={isBusy} onPress={archive.cancel}>
            {t('Отмена')}
          </ArchiveButton>
        ) : (
          <ArchiveButton icon="select" disabled={isBusy || !files.length} onPress={() => archive.choose()}>
            {t('Выбрать')}
          </ArchiveButton>
        )}
      </View>
      {isSelecting ? (
        <SelectionTools archive={archive} />
      ) : (
        <View style={styles.tools}>
          <ArchiveButton
            icon="trash"
            danger
            disabled={isBusy || !shown.length || host.filesLoading || host.filesError !== ''}
            onPress={() => archive.askToDelete(shown)}
          >
            {t('Удалить файлы вкладки')}
          </ArchiveButton>
        </View>
      )}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={looks.error}>
          {error}
        </TransientNotice>
      )}
      {host.fileNotice !== '' && (
        <SectionText accessibilityLiveRegion="polite" style={looks.notice}>
          {host.fileNotice}
        </SectionText>
      )}
      {isBusy && (
        <View style={styles.tools}>
          <ActivityIndicator color={colors.blue} />
          <SectionText style={looks.count}>{t('Выполняем…')}</SectionText>
        </View>
      )}
      {isAsking && (
        <View accessibilityRole="alert" style={looks.question}>
          <SectionText style={looks.heading}>{`${t('Удалить выбранные файлы?')} (${toDelete.length})`}</SectionText>
          <SectionText style={looks.count}>
            {t('Удаление только на этом устройстве. У собеседника файлы останутся. Копии в галерее не удаляются.')}
          </SectionText>
          <View style={styles.tools}>
            <ArchiveButton icon="close" disabled={isBusy} onPress={archive.keep}>
              {t('Отмена')}
            </ArchiveButton>
            <ArchiveButton icon="trash" danger disabled={isBusy || !toDelete.length} onPress={archive.remove}>
              {t('Удалить у меня')}
            </ArchiveButton>
          </View>
        </View>
      )}
      <View {...room}>
        {shown.length ? (
          <FileList key={filter} archive={archive} peer={peer} mediaSource={host.mediaSource} />
        ) : (
          <SectionText style={looks.empty}>
            {t(
              host.filesLoading
                ? 'Читаем сохранённую переписку…'
                : files.length
                  ? 'По этому запросу файлов нет.'
                  : 'Фото, видео, документы и голосовые из этого чата появятся здесь.',
            )}
          </SectionText>
        )}
      </View>
      {menuFile && <ChatFileMenu file={menuFile} archive={archive} />}
    </View>
  );
}

/** Keeps the height of the longest list: the filters stay under the finger while people go through them. */
function useTallest(count: number): ViewProps {
  const [tallest, setTallest] = useState({ count, height: 0 });
  const height = tallest.count === count ? tallest.height : 0;
  return {
    style: { minHeight: height },
    onLayout: ({ nativeEvent: { layout } }) => {
      // Less than a point is rounding.
      if (layout.height > height + 1) setTallest({ count, height: layout.height });
    },
  };
}

/** Opens and closes the files of a chat. */
export function ChatFilesButton(props: { count: number; bytes: number; expanded: boolean; onPress: () => void }) {
  const { count, bytes, expanded, onPress } = props;
  useLanguage();
  useThemePreference();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('Файлы в переписке')}
      accessibilityState={{ expanded }}
      aria-expanded={expanded}
      onPress={onPress}
      style={({ pressed }) => [looks.opener, pressed && styles.faded]}
    >
      <Icon name="file" size={24} color={colors.blue} />
      <View style={styles.words}>
        <SectionText style={looks.heading}>{t('Файлы в переписке')}</SectionText>
        <SectionText style={looks.count}>{`${count} · ${fileSize(bytes)}`}</SectionText>
      </View>
      <View style={expanded && styles.turned}>
        <Icon name="chevron" size={20} color={colors.muted} />
      </View>
    </Pressable>
  );
}

type ChatFileFiltersProps = { value: ChatFileFilter; onChange: (filter: ChatFileFilter) => void };

function ChatFileFilters({ value, onChange }: ChatFileFiltersProps) {
  useLanguage();
  return (
    <ScrollView
      horizontal
      showsHorizontalScrollIndicator={false}
      accessibilityLabel={t('Тип файлов')}
      style={styles.filters}
      contentContainerStyle={styles.chips}
    >
      {FILTERS.map(({ id, name }) => (
        <Pressable
          key={id}
          accessibilityRole="button"
          accessibilityState={{ selected: id === value }}
          aria-pressed={id === value}
          onPress={() => onChange(id)}
          style={[looks.chip, id === value && looks.chosen]}
        >
          <SectionText style={[looks.chipText, id === value && { color: colors.onAccent }]}>{t(name)}</SectionText>
        </Pressable>
      ))}
    </ScrollView>
  );
}

function SelectionTools({ archive }: { archive: FileArchive }) {
  useLanguage();
  const { shown, picked, isAllSelected, isBusy, canRelay, perform } = archive;
  const isOff = isBusy || !picked.length;
  return (
    <View style={styles.tools}>
      <ArchiveButton icon="select" disabled={isBusy || !shown.length} onPress={archive.selectShown}>
        {t(isAllSelected ? 'Снять выбор во вкладке' : 'Выбрать всё во вкладке')}
      </ArchiveButton>
      <ArchiveButton icon="forward" disabled={isOff || !canRelay} onPress={() => perform('forward', picked)}>
        {t('Переслать')}
      </ArchiveButton>
      <ArchiveButton icon="arrowUp" disabled={isOff || !canRelay} onPress={() => perform('share', picked)}>
        {t('Поделиться')}
      </ArchiveButton>
      <ArchiveButton icon="arrowDown" disabled={isOff} onPress={() => perform('save', picked)}>
        {t('Сохранить')}
      </ArchiveButton>
      <ArchiveButton icon="trash" danger disabled={isOff} onPress={() => archive.askToDelete(picked)}>
        {t('Удалить')}
      </ArchiveButton>
    </View>
  );
}

type FileListProps = { archive: FileArchive; peer: string; mediaSource: ChatMediaSource | undefined };

/** Photos and videos stand two by two. Only what is near is drawn and loaded, however many there are. */
function FileList({ archive, peer, mediaSource }: FileListProps) {
  useLanguage();
  const { listed, shown, selected, isSelecting, revealed, isBusy, loadMore } = archive;
  const { open, openMenu, reveal, askToDelete } = archive;
  const labels = useChatDayLabels();
  const scrollDay = useScrollDay(true);
  const [width, setWidth] = useState(0);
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
  return (
    <View
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
      style={{
        height: Math.min(MOST_HEIGHT, heightOf(listed, width) + (listed.length < shown.length ? uiSize(60) : 0)),
      }}
    >
      {width > 0 && (
        <LegendList
          data={listed}
          keyExtractor={keyOf}
          renderItem={draw}
          extraData={draw}
          numColumns={2}
          overrideItemLayout={takeWholeLines}
          drawDistance={DRAWN_AHEAD}
          estimatedItemSize={LINE_HEIGHT + GAP}
          recycleItems={false}
          maintainVisibleContentPosition={false}
          nestedScrollEnabled
          {...passingTaps}
          tabIndex={-1}
          viewabilityConfig={ANY_PART}
          onViewableItemsChanged={({ viewableItems }) => {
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

function takeWholeLines(layout: { span?: number }, file: ChatFileEntry): void {
  if (!isVisualFile(file)) layout.span = 2;
}

/** Until it is more than the list has room for. */
function heightOf(files: readonly ChatFileEntry[], width: number): number {
  const tile = width / 2 / 1.25 + GAP;
  let height = 0;
  let isHalf = false;
  for (const file of files) {
    if (height > MOST_HEIGHT) break;
    isHalf = isVisualFile(file) && !isHalf;
    if (!isVisualFile(file)) height += LINE_HEIGHT + GAP;
    else if (isHalf) height += tile;
  }
  return height;
}

const looks = themedStyles(() => ({
  opener: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: uiSize(56),
    paddingHorizontal: uiSize(16),
    paddingVertical: uiSize(8),
    borderRadius: uiSize(16),
    borderWidth: uiSize(1),
    borderColor: colors.line,
  },
  heading: { fontSize: uiSize(15), lineHeight: uiSize(21), fontWeight: '600', color: colors.ink },
  count: { flexShrink: 1, fontSize: uiSize(13), lineHeight: uiSize(18), color: colors.muted },
  chip: {
    minHeight: uiSize(40),
    justifyContent: 'center',
    paddingHorizontal: uiSize(14),
    borderRadius: uiSize(20),
    backgroundColor: colors.blueLight,
  },
  chosen: { backgroundColor: colors.blue },
  chipText: { fontSize: uiSize(14), color: colors.ink },
  question: {
    gap: uiSize(6),
    padding: uiSize(14),
    borderRadius: uiSize(16),
    borderWidth: uiSize(1),
    borderColor: colors.line,
  },
  error: { fontSize: uiSize(14), lineHeight: uiSize(20), color: colors.red },
  notice: { fontSize: uiSize(14), lineHeight: uiSize(20), color: colors.successInk },
  empty: {
    paddingVertical: uiSize(24),
    fontSize: uiSize(14),
    lineHeight: uiSize(20),
    textAlign: 'center',
    color: colors.muted,
  },
}));

const styles = StyleSheet.create({
  panel: { gap: uiSize(8) },
  summary: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  tools: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: uiSize(14) },
  filters: { flexGrow: 0 },
  chips: { gap: uiSize(8) },
  words: { flex: 1 },
  turned: { transform: [{ rotate: '90deg' }] },
  faded: { opacity: 0.5 },
  list: { flex: 1 },
  cell: { padding: GAP / 2 },
  more: { alignItems: 'center' },
});
