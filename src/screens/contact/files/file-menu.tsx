/*
 * Draws the window of actions for one chat file and hands its taps on to the `archive` object. It
 * keeps no state of its own: which file has its menu open, and whether a task is running, is known
 * to the archive, whose methods also close this menu. Table actions and deletion pass the file as
 * a list of one, since the archive handles several files the same way.
 */
import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ContactFileAction } from '@/screens/actions/files/file-actions';
import type { IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { CardWindow } from '@/ui/kit/windows/card-window';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { ArchiveButton } from './archive-button';
import type { ChatFileEntry } from './chat-files';
import type { FileArchive } from './use-file-archive';

/**
 * The names stay untranslated here, as the array is built once on import; `t` turns them into the
 * current language while rendering. The ids go to `perform` as they are and serve as React keys,
 * so they must differ.
 */
const ACTIONS: readonly { id: ContactFileAction; name: string; icon: IconName }[] = [
  { id: 'locate', name: 'Где в чате', icon: 'chat' },
  { id: 'copy', name: 'Копировать', icon: 'copy' },
  { id: 'forward', name: 'Переслать', icon: 'forward' },
  { id: 'share', name: 'Поделиться', icon: 'arrowUp' },
  { id: 'save', name: 'Сохранить файл', icon: 'arrowDown' },
];

/** What can be done with one file of a chat. */
export function ChatFileMenu({ file, archive }: { file: ChatFileEntry; archive: FileArchive }) {
  // While `isBusy`, only the last button and a tap outside still work: leaving the menu starts no
  // second task.
  const { isBusy, closeMenu, perform, choose, askToDelete } = archive;
  return (
    <CardWindow onClose={closeMenu} outsideLabel={t('Закрыть меню')} style={styles.card}>
      <SectionText accessibilityRole="header" numberOfLines={1} style={looks.name}>
        {file.name}
      </SectionText>
      {ACTIONS.map(({ id, name, icon }) => (
        <ArchiveButton key={id} icon={icon} disabled={isBusy} onPress={() => perform(id, [file])}>
          {t(name)}
        </ArchiveButton>
      ))}
      <ArchiveButton icon="select" disabled={isBusy} onPress={() => choose(file)}>
        {t('Выбрать')}
      </ArchiveButton>
      <ArchiveButton icon="trash" danger disabled={isBusy} onPress={() => askToDelete([file])}>
        {t('Удалить')}
      </ArchiveButton>
      <ArchiveButton icon="close" disabled={false} onPress={closeMenu}>
        {t('Отмена')}
      </ArchiveButton>
    </CardWindow>
  );
}

const looks = themedStyles(() => ({
  name: { paddingVertical: uiSize(6), fontSize: uiSize(15), fontWeight: '600', color: colors.ink },
}));

const styles = StyleSheet.create({
  card: { maxWidth: uiSize(300), paddingHorizontal: uiSize(20), paddingVertical: uiSize(12), borderRadius: uiSize(20) },
});
