/*
 * Puts together the panel of a chat's files: filters, a summary, tools, the list, and the windows
 * for one file's menu and for deleting. All of them read and change one state, which
 * useChatFileArchive makes from the files and the host. Deleting takes two steps: askToDelete
 * opens the question, and its button calls remove, while closing it calls keep. Choosing files
 * swaps the button that deletes a whole tab for the tools that work on the picked ones.
 */
import { useState } from 'react';
import { ActivityIndicator, Pressable, ScrollView, StyleSheet, View, type ViewProps } from 'react-native';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { FILE_RELAY_LIMIT_NOTICE } from '@/screens/actions/share/relay-limit';
import { Button } from '@/ui/kit/controls/button';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { RevealedPart } from '@/ui/kit/pages/page';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { QuestionWindow } from '@/ui/kit/windows/question-window';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { ArchiveButton } from './archive-button';
import { type ChatFileEntry, type ChatFileFilter, sizeOfFiles } from './chat-files';
import { FileList } from './file-list';
import { ChatFileMenu } from './file-menu';
import { type ChatFileHost, type FileArchive, useChatFileArchive } from './use-file-archive';

/**
 * This list is made once on loading, so the names stay untranslated here and go through t when
 * they are drawn.
 */
const FILTERS: readonly { id: ChatFileFilter; name: string }[] = [
  { id: 'all', name: 'Все' },
  { id: 'media', name: 'Фото и видео' },
  { id: 'file', name: 'Документы' },
  { id: 'voice', name: 'Голосовые' },
];

type ChatFileArchiveProps = ChatFileHost & {
  /**
   * All files of the chat, before the filter is applied.
   */
  files: readonly ChatFileEntry[];
  /** The contact whose chat it is. */
  peer: string;
  onOpen: (file: ChatFileEntry) => void;
};

/** All files of a chat: to look at, and to pass on, save or delete. */
export function ChatFileArchive({ files, peer, onOpen, ...host }: ChatFileArchiveProps) {
  const archive = useChatFileArchive(files, host, onOpen);
  const { filter, shown, picked, toDelete, isSelecting, isAsking, isBusy, menuFile, failure } = archive;
  // A failed action comes before an error in reading the files. While the question window is open
  // it shows the failure itself, so the panel keeps to the reading error.
  const error = failure && !isAsking ? t(failure.text) : host.filesError;
  // Counts all files and not those shown: changing the filter then keeps the height, while a file
  // more or less lets it be measured anew.
  const room = useTallest(files.length);
  // Deleting a whole tab is off while files are being read or couldn't be, as the list might then
  // hold just a part of them. The failure's id is the key of its notice, so the next failure
  // mounts a new one that is brought into view again, even with the same words. The filter is the
  // key of the list, so each tab starts a fresh list instead of keeping the last one's scroll
  // position. An empty tab says whether files are still being read, the filter matches none, or
  // the chat has none.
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
        // Whoever presses something far below in the list sees it, too.
        <RevealedPart key={failure?.id}>
          <TransientNotice accessibilityRole="alert" style={looks.error}>
            {error}
          </TransientNotice>
        </RevealedPart>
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
      {isAsking && (
        <QuestionWindow
          title={t('Удалить выбранные файлы?')}
          name={toDelete.length === 1 ? toDelete[0]!.name : `${t('Выбрано:')} ${toDelete.length}`}
          detail={t('Удаление только на этом устройстве. У собеседника файлы останутся. Копии в галерее не удаляются.')}
          notice={failure}
          isBusy={isBusy}
          onClose={archive.keep}
        >
          <Button danger disabled={isBusy || !toDelete.length} onPress={archive.remove}>
            {t('Удалить у меня')}
          </Button>
        </QuestionWindow>
      )}
    </View>
  );
}

/** Keeps the height of the longest list: the filters stay under the finger while people go through them. */
function useTallest(count: number): ViewProps {
  // The count is kept beside the height it was measured for, so an outdated height is dropped
  // during the render itself, with no effect to reset it.
  const [tallest, setTallest] = useState({ count, height: 0 });
  // Say 10 files made the list 400 high: a tab that needs 120 still gets 400. Once a file is
  // deleted the count is 9, and the height starts from 0.
  const height = tallest.count === count ? tallest.height : 0;
  return {
    style: { minHeight: height },
    // The height given as the minimum comes back in the next measurement, so only a taller list is
    // stored: at 400, a layout of 400.6 changes nothing and one of 402 is kept. This also stops
    // the layout and the state from setting each other off without end.
    onLayout: ({ nativeEvent: { layout } }) => {
      // Less than a point is rounding.
      if (layout.height > height + 1) setTallest({ count, height: layout.height });
    },
  };
}

type ChatFileFiltersProps = { value: ChatFileFilter; onChange: (filter: ChatFileFilter) => void };

/**
 * Keeps no state of its own: the chosen filter comes in as value, and a press hands the new one to
 * onChange.
 */
function ChatFileFilters({ value, onChange }: ChatFileFiltersProps) {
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
          {...pressedProps(id === value)}
          onPress={() => onChange(id)}
          style={[looks.chip, id === value && looks.chosen]}
        >
          <SectionText style={[looks.chipText, id === value && { color: colors.onAccent }]}>{t(name)}</SectionText>
        </Pressable>
      ))}
    </ScrollView>
  );
}

/**
 * The first button works on the files shown, so it can be used while nothing is picked; the others
 * need a pick. Forwarding and sharing also need canRelay, and the notice below appears when that
 * is false. Saving and deleting don't depend on it.
 */
function SelectionTools({ archive }: { archive: FileArchive }) {
  const { shown, picked, isAllSelected, isBusy, canRelay, perform } = archive;
  const isOff = isBusy || !picked.length;
  return (
    <>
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
      {!canRelay && (
        <SectionText accessibilityLiveRegion="polite" style={looks.count}>
          {t(FILE_RELAY_LIMIT_NOTICE)}
        </SectionText>
      )}
    </>
  );
}

const looks = themedStyles(() => ({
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

/**
 * A ScrollView grows into free height by itself; flexGrow: 0 keeps the filters as high as their
 * chips. The tools wrap onto further lines where the width is short.
 */
const styles = StyleSheet.create({
  panel: { gap: uiSize(8) },
  summary: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  tools: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: uiSize(14) },
  filters: { flexGrow: 0 },
  chips: { gap: uiSize(8) },
});
