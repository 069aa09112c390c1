/*
 * Puts together a person's card: the hero with its action tiles, the noted facts, and below them
 * the files and the management of the chat. Changes run through one task, whose busy flag disables
 * buttons and whose failure fills one notice. The lower part appears only when `actions` are
 * given, and is shorter for the support contact. Clearing the chat first asks in a window of its
 * own.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { openContactStories } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { type Contact, formatBirthday } from '@/model/contacts/contact-record';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { Icon } from '@/ui/kit/icons/icon';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { QuestionWindow } from '@/ui/kit/windows/question-window';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { type ChatFileEntry, sizeOfFiles } from '../files/chat-files';
import { ChatFileArchive } from '../files/file-archive';
import { ChatFilesButton } from '../files/files-button';
import type { ChatFileHost } from '../files/use-file-archive';
import { ContactActionRow } from './contact-action-row';
import { ContactHero } from './contact-hero';
import { type CardSubject, useContactTiles } from './contact-tiles';
import { FramedButton } from './framed-button';

/**
 * Kept untranslated: `t` is applied where the notice is drawn.
 */
const SAVE_FAILED = 'Не удалось сохранить изменение. Проверьте соединение и попробуйте ещё раз.';

export type ContactCardProps = CardSubject & {
  /** Translated. */
  presence: string;
  /**
   * Marks the hero and, where there are actions, offers to unblock.
   */
  blocked?: boolean;
  /** Shows the person's stories in a way of the caller's. */
  onStories?: () => void;
  /**
   * Without it the card lists no files and the chat can't be cleared.
   */
  files?: ChatFileHost;
  /**
   * Without it, and for the support contact, the bar has no edit button.
   */
  onEdit?: () => void;
  onClose: () => void;
};

/**
 * What the card needs on top of its public props: the files already listed, and ways to open the
 * photo or a file, which are left to whoever renders it.
 */
type CardProps = ContactCardProps & {
  entries: readonly ChatFileEntry[];
  onPhoto: () => void;
  onOpen: (file: ChatFileEntry) => void;
};

/** Who somebody is, what can be done with them, and the files of their chat. */
export function ContactCard(props: CardProps) {
  const { contact, presence, blocked = false, actions, groupMember, files, onEdit, onClose, onPhoto } = props;
  // The caller's way comes first; otherwise the stories are opened by the contact's public key.
  const onStories = props.onStories ?? (() => openContactStories(contact.publicKey));
  const { isBusy, run } = useTask();
  const [error, setError] = useState('');
  const [isClearing, setClearing] = useState(false);
  // The support contact has no editing, menu, files, management or clearing here, but can still be
  // unblocked.
  const isSupport = contact.service === 'support';
  // Every change made from this card goes through here, the tiles' included, so they share one
  // busy flag and one notice. Whatever went wrong, the user reads `SAVE_FAILED` rather than the
  // error's own text.
  const save = (step: () => Promise<void>) => void run(step, setError, () => SAVE_FAILED);
  const tiles = useContactTiles(props, isBusy, save);
  const bar = (
    <View style={styles.bar}>
      <FramedButton label={t('Закрыть профиль')} icon="close" onPress={onClose} />
      {!isSupport && onEdit && <FramedButton label={t('Изменить')} onPress={onEdit} />}
    </View>
  );
  // The menu is missing only for support or a group member whose `connected` is exactly false:
  // with no group member the value is undefined, and the menu stays. The photo can be pressed only
  // when there are neither actions nor a group member.
  return (
    <ServiceScrollView keyboardShouldPersistTaps="handled" style={styles.scroll}>
      <ContactHero
        contact={contact}
        presence={presence}
        isBlocked={blocked}
        hasMenu={!isSupport && groupMember?.connected !== false}
        onPhoto={actions || groupMember ? undefined : onPhoto}
        onStories={() => {
          // The card is closed first, so the stories don't open while it is still asked to stay.
          onClose();
          onStories();
        }}
        bar={bar}
      >
        {tiles.length > 0 && <ContactActionRow tiles={tiles} />}
      </ContactHero>
      <View style={styles.sections}>
        <Facts contact={contact} />
        {actions && (
          <>
            {blocked && (
              <Button compact secondary disabled={isBusy} onPress={() => save(actions.onUnblock)}>
                {t('Разблокировать контакт')}
              </Button>
            )}
            {error !== '' && (
              <TransientNotice accessibilityRole="alert" style={looks.error}>
                {t(error)}
              </TransientNotice>
            )}
            {!isSupport && (
              <>
                {files && (
                  <ChatFiles host={files} entries={props.entries} peer={contact.publicKey} onOpen={props.onOpen} />
                )}
                <Pressable accessibilityRole="button" onPress={actions.onManage} style={styles.manage}>
                  <Icon name="more" size={20} color={colors.muted} />
                  <SectionText style={looks.manageText}>{t('Управление контактом')}</SectionText>
                </Pressable>
                <Button
                  compact
                  danger
                  softDanger
                  disabled={isBusy || !files || files.filesLoading || files.filesError !== ''}
                  onPress={() => setClearing(true)}
                >
                  {t('Очистить чат')}
                </Button>
                {isClearing && (
                  <ClearQuestion
                    name={contact.name}
                    onConfirm={() => {
                      // The question goes away before the work begins, so a failure shows in the
                      // card's own notice and the button can't be pressed twice.
                      setClearing(false);
                      save(actions.onClearChat);
                    }}
                    onClose={() => setClearing(false)}
                  />
                )}
              </>
            )}
          </>
        )}
      </View>
    </ServiceScrollView>
  );
}

/** What the user noted about the person. */
function Facts({ contact: { phone, birthday, note } }: { contact: Contact }) {
  // Empty facts are dropped before drawing, so the dividing lines follow what is really shown.
  // With no phone but a birthday and a note, the birthday gets index 0 and no line above it, and
  // the note gets index 1 and a line.
  const facts = [
    { name: t('Телефон'), value: phone },
    { name: t('День рождения'), value: formatBirthday(birthday ?? '') },
    { name: t('Ваша подпись'), value: note },
  ].filter(({ value }) => value);
  // Avoids an empty frame when nothing was noted.
  if (!facts.length) return null;
  return (
    <View style={looks.facts}>
      {facts.map(({ name, value }, index) => (
        <View key={name} style={[styles.fact, index > 0 && looks.divided]}>
          <SectionText style={looks.factName}>{name}</SectionText>
          <SectionText selectable style={looks.factValue}>
            {value}
          </SectionText>
        </View>
      ))}
    </View>
  );
}

/**
 * `peer` is the contact's public key; the archive is given it along with the files.
 */
type ChatFilesProps = {
  host: ChatFileHost;
  entries: readonly ChatFileEntry[];
  peer: string;
  onOpen: (file: ChatFileEntry) => void;
};

/**
 * The button shows the count and total size even while folded. `files` is passed after the host's
 * fields, so the list given here wins over one of the same name there.
 */
function ChatFiles({ host, entries: files, peer, onOpen }: ChatFilesProps) {
  // Folded at first; the archive is mounted only while expanded, so folding it discards its own
  // state.
  const [isExpanded, setExpanded] = useState(false);
  return (
    <>
      <ChatFilesButton
        count={files.length}
        bytes={sizeOfFiles(files)}
        expanded={isExpanded}
        onPress={() => setExpanded(!isExpanded)}
      />
      {isExpanded && <ChatFileArchive {...host} files={files} peer={peer} onOpen={onOpen} />}
    </>
  );
}

/** In a window of the app: a system dialog would stay above the entry lock, and anybody could answer it. */
function ClearQuestion({ name, onConfirm, onClose }: { name: string; onConfirm: () => void; onClose: () => void }) {
  // The window is never busy and has no notice: it is closed as soon as the user confirms, before
  // clearing starts.
  return (
    <QuestionWindow
      title={t('Очистить чат?')}
      name={name}
      detail={t(
        'Все сообщения, фото, видео, документы и голосовые из этого чата будут удалены на этом устройстве. У собеседника переписка останется. Конверты в разделе «Вместе» сохранятся. Отменить очистку нельзя.',
      )}
      notice={undefined}
      isBusy={false}
      onClose={onClose}
    >
      <Button danger onPress={onConfirm}>
        {t('Очистить у меня')}
      </Button>
    </QuestionWindow>
  );
}

/**
 * Styles that use theme colours stand here, those of mere layout in `styles` below.
 */
const looks = themedStyles(() => ({
  facts: {
    borderRadius: uiSize(16),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  divided: { borderTopWidth: uiSize(1), borderTopColor: colors.line },
  factName: { fontSize: uiSize(12), lineHeight: uiSize(17), color: colors.muted },
  factValue: { fontSize: uiSize(15), lineHeight: uiSize(21), color: colors.text },
  error: { fontSize: uiSize(14), lineHeight: uiSize(20), color: colors.red },
  manageText: { fontSize: uiSize(14), color: colors.muted },
}));

/**
 * The scroll view takes only the height of its content and shrinks when there is less room, so a
 * short card stays short and a long one scrolls.
 */
const styles = StyleSheet.create({
  scroll: { flexGrow: 0, flexShrink: 1 },
  bar: { flexDirection: 'row', justifyContent: 'space-between', padding: uiSize(10) },
  sections: { gap: uiSize(12), paddingHorizontal: uiSize(16), paddingTop: uiSize(12), paddingBottom: uiSize(16) },
  fact: { gap: uiSize(2), paddingHorizontal: uiSize(16), paddingVertical: uiSize(10) },
  manage: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: uiSize(8), minHeight: 44 },
});
