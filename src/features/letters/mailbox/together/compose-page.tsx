/*
 * Shows the form in which a letter for two is written: recipient, title, words and attachments.
 * What is entered goes straight to the mailbox draft, so the page keeps no copy; its own state is
 * just whether the tools or the recipient menu are open. The details panel appears at the top when
 * joint says so, and the messages are passed in by the parent so that they stand above the
 * attachments.
 */
import { type ReactNode, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import { TEXT_LIMIT, TITLE_LIMIT } from '@/model/letters/social-letter';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { Icon } from '@/ui/kit/icons/icon';
import { AvatarPicture } from '@/ui/kit/people/avatar-picture';
import { useEnvelopeAppearance } from '../../look/appearance';
import { SupportMailboxButton } from '../../look/mailbox-button';
import { useLetterContacts } from '../../runtime/use-letter-contacts';
import { MailboxAttachmentTools } from '../attachment-tools';
import { MailboxDraftAttachments } from '../draft-attachment';
import { MailboxIdeaChoice } from '../idea-choice';
import { LetterField } from '../letter-field';
import { nameOf } from '../name-of';
import { RecipientMenu } from '../recipient-menu';
import { JointInformation, savedText } from './information';
import { JointText } from './joint-text';
import type { JointMailbox } from './use-together-mailbox';

/** Where a letter for two is written. */
export function ComposePage({ joint, messages }: { joint: JointMailbox; messages: ReactNode }) {
  const { id, palette } = useEnvelopeAppearance('together');
  const { mailbox } = joint;
  const { draft, loaded, busy, recordingPending } = mailbox;
  // The tools start closed whenever the page is mounted, whatever the draft already holds.
  const [hasTools, setTools] = useState(false);
  // Locks the attachments and the button that opens their tools. A pending recording counts here
  // but not for the text fields, so words can still be typed while it is being finished.
  const isClosed = busy || recordingPending;
  // Shared by both fields. They are visible before the draft has loaded but can't be edited, so
  // nothing is typed into a draft that isn't there yet.
  const field = { palette, editable: loaded && !busy };
  // Each field passes just its own property to update, so typing a title does not send along the
  // text of an older render. The limits come from the letter model and are not repeated here as
  // numbers.
  return (
    <View testID="together-compose" style={styles.page}>
      {joint.isInformed && <JointInformation mailbox={mailbox} />}
      <JointText secondary accessibilityLiveRegion="polite" style={styles.saved}>
        {savedText(mailbox)}
      </JointText>
      <Recipient joint={joint} />
      <JointText bold>{t('Название сюрприза')}</JointText>
      <LetterField
        {...field}
        testID="together-title"
        label={t('Название конверта')}
        maxLength={TITLE_LIMIT}
        value={draft.title}
        onChangeText={title => mailbox.update({ title })}
      />
      <JointText bold>{t('Ваши слова')}</JointText>
      <LetterField
        {...field}
        multiline
        testID="together-words"
        label={t('Ваши слова')}
        placeholder={t('Напишите так, как сказали бы лично…')}
        maxLength={TEXT_LIMIT}
        value={draft.text}
        onChangeText={text => mailbox.update({ text })}
      />
      <Pressable
        testID="together-add-media"
        accessibilityRole="button"
        aria-expanded={hasTools}
        disabled={isClosed}
        onPress={() => setTools(!hasTools)}
        style={[styles.row, { borderColor: palette.line }, isClosed && styles.faded]}
      >
        <Icon name="link" size={22} color={palette.accent} />
        <JointText style={styles.fill}>{t('Вложения')}</JointText>
        <View style={hasTools ? styles.up : styles.down}>
          <Icon name="chevron" size={18} color={palette.muted} />
        </View>
      </Pressable>
      {hasTools && <MailboxAttachmentTools mailbox={mailbox} palette={palette} />}
      <SupportMailboxButton
        testID="together-ideas"
        secondary
        disabled
        label={t('Подсказать идею')}
        palette={palette}
        lookId={id}
        onPress={() => {}}
      />
      <MailboxIdeaChoice mailbox={mailbox} />
      {messages}
      <MailboxDraftAttachments mailbox={mailbox} palette={palette} disabled={isClosed} />
    </View>
  );
}

/**
 * The row that shows who the letter is for, with the menu for choosing somebody else. The menu
 * gets the mailbox itself, so this component handles just its opening and closing.
 */
function Recipient({ joint: { mailbox } }: { joint: JointMailbox }) {
  const { palette } = useEnvelopeAppearance('together');
  const { peer } = mailbox.draft;
  // Called with an empty peer too, because a hook can't be skipped. The row checks peer itself
  // before it shows an avatar or a name.
  const contact = useContact(peer);
  // With nobody to write to, the row is faded and can't be pressed, so an empty menu never opens
  // from it.
  const hasContacts = useLetterContacts().length > 0;
  const [isChoosing, setChoosing] = useState(false);
  // The menu is anchored to this outer view, as the pressable's own ref is taken by the tutorial.
  // collapsable={false} stops Android from flattening a view that has no style, which would leave
  // nothing to measure.
  const row = useRef<View>(null);
  const isDisabled = mailbox.busy || !hasContacts;
  // The tutorial is told whether the row can be pressed, under the same condition that disables
  // it. Keep the two in step, or the tutorial could point at a dead control.
  const target = useTutorialTarget('create-envelope', !isDisabled);
  const name = nameOf(contact);
  return (
    <>
      <View ref={row} collapsable={false}>
        <Pressable
          ref={target}
          testID="together-recipient"
          accessibilityRole="button"
          accessibilityLabel={t('Собеседник')}
          aria-expanded={isChoosing}
          disabled={isDisabled}
          onPress={() => setChoosing(!isChoosing)}
          style={[
            styles.row,
            styles.recipient,
            { borderColor: palette.line, backgroundColor: palette.surface },
            isDisabled && styles.faded,
          ]}
        >
          {peer !== '' && <AvatarPicture name={name} photo={contact?.photo || contact?.profilePhoto} size={30} />}
          <JointText numberOfLines={1} style={styles.fill}>
            {peer ? t('Получатель: {0}', [name]) : t('Выберите близкого человека')}
          </JointText>
          <Icon name="chevron" size={18} color={palette.muted} />
        </Pressable>
      </View>
      <RecipientMenu
        mailbox={mailbox}
        palette={palette}
        anchor={row}
        open={isChoosing}
        onDismiss={() => setChoosing(false)}
      />
    </>
  );
}

/**
 * The rotations count on a chevron that points right at rest: a quarter turn clockwise points it
 * down for closed tools, and the opposite turn points it up for open ones.
 */
const styles = StyleSheet.create({
  page: { gap: 12, paddingVertical: 12 },
  saved: { fontSize: 12, lineHeight: 16, textAlign: 'right' },
  row: { flexDirection: 'row', alignItems: 'center', gap: 10, minHeight: 48, borderTopWidth: 1 },
  recipient: { paddingHorizontal: 12, borderWidth: 1, borderRadius: 12 },
  fill: { flex: 1 },
  up: { transform: [{ rotate: '-90deg' }] },
  down: { transform: [{ rotate: '90deg' }] },
  faded: { opacity: 0.5 },
});
