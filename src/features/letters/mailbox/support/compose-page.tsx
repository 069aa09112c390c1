/*
 * Draws the form for a support letter: the recipient, a title, the words, and the attachments with
 * their tools. The text lives in the mailbox's draft, not here: each field shows a part of `draft`
 * and sends its change back through `update`. Which panel is open is kept by the screen, so the
 * recipient row and the tools only ask it to change. The decorations come from the current look
 * and are left out where it has none.
 */
import { type ReactNode, useRef } from 'react';
import { Image, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { TEXT_LIMIT, TITLE_LIMIT } from '@/model/letters/social-letter';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { useEnvelopeAppearance } from '../../look/appearance';
import { useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import { useLetterContacts } from '../../runtime/use-letter-contacts';
import { MailboxAttachmentTools } from '../attachment-tools';
import { MailboxDraftAttachments } from '../draft-attachment';
import { MailboxIdeaChoice } from '../idea-choice';
import { LetterField } from '../letter-field';
import { RecipientMenu } from '../recipient-menu';
import { OutlineBulb, OutlinePerson } from './outline-icons';
import type { SupportScreen } from './use-support-screen';

/** Where a letter of support is written. `messages` stand above what is attached, where they are seen. */
export function SupportComposePage({ screen, messages }: { screen: SupportScreen; messages: ReactNode }) {
  const { mailbox, areToolsOpen, setToolsOpen } = screen;
  // `update` gets just the part that changed, such as `{ title }` or `{ text }`, so neither field
  // has to know the other's value.
  const { draft, loaded, busy, recordingPending, update } = mailbox;
  const { palette, writing } = useEnvelopeAppearance('support');
  // Each picture may be missing. The leaves are placed absolutely and take no room, so the page
  // makes it with its top padding: 52 with leaves, 12 without. They are 66 high, so their last 14
  // points reach down beside the first items, at the right edge.
  const { leaves, upperEdge, lowerEdge } = writing;
  const { s } = useSupportMailboxMetrics();
  // Shared by both headings. `as const` keeps '600' a literal, which the style type needs; a plain
  // string would not fit it.
  const label = { color: palette.ink, fontSize: s(20), lineHeight: s(26), fontWeight: '600' } as const;
  // Shared by both fields. They can't be typed in until the draft is loaded, nor while the mailbox
  // is busy. A pending recording doesn't lock them: writing goes on while only the attachments
  // wait.
  const field = { palette, editable: loaded && !busy };
  const text = { fontSize: s(18) };
  // Stricter than the fields: a pending recording also blocks opening or closing the tools and
  // changing what is attached.
  const isBlocked = busy || recordingPending;
  return (
    <View testID="support-compose" style={{ gap: s(20), paddingTop: leaves ? 52 : 12 }}>
      {leaves && (
        <View {...covered} style={[styles.leaves, coveredStyle]}>
          <Image source={leaves} resizeMode="contain" fadeDuration={0} style={styles.whole} />
        </View>
      )}
      {upperEdge && <Image source={upperEdge} resizeMode="stretch" fadeDuration={0} style={styles.upperEdge} />}
      <Recipient screen={screen} />
      <View style={styles.field}>
        <SectionText matchIos style={label}>
          {t('Открой, когда…')}
        </SectionText>
        <LetterField
          {...field}
          value={draft.title}
          onChangeText={title => update({ title })}
          maxLength={TITLE_LIMIT}
          label={t('Название конверта')}
          style={[text, { minHeight: Math.max(44, s(46)) }]}
        />
      </View>
      <View style={styles.field}>
        <SectionText matchIos style={label}>
          {t('Твои слова')}
        </SectionText>
        <LetterField
          {...field}
          multiline
          value={draft.text}
          onChangeText={words => update({ text: words })}
          maxLength={TEXT_LIMIT}
          label={t('Твои слова')}
          placeholder={t('Напишите так, как сказали бы лично…')}
          style={[text, { height: s(140), minHeight: 0, lineHeight: s(27) }]}
        />
      </View>
      <View style={styles.row}>
        <Pressable
          testID="support-add-media"
          accessibilityRole="button"
          aria-expanded={areToolsOpen}
          disabled={isBlocked}
          onPress={() => setToolsOpen(!areToolsOpen)}
          style={[styles.control, isBlocked && styles.disabled]}
        >
          <Icon name="link" size={23} color={palette.accent} />
          <SectionText matchIos style={[styles.label, { color: palette.ink }]}>
            {t('Вложения')}
          </SectionText>
          <View style={{ transform: [{ rotate: areToolsOpen ? '-90deg' : '90deg' }] }}>
            <Icon name="chevron" size={17} color={palette.muted} />
          </View>
        </Pressable>
        <Pressable accessibilityRole="button" aria-disabled disabled style={[styles.control, styles.disabled]}>
          <OutlineBulb color={palette.muted} />
          <SectionText matchIos style={[styles.label, { color: palette.muted }]}>
            {t('Подсказать идею')}
          </SectionText>
        </Pressable>
      </View>
      {areToolsOpen && <MailboxAttachmentTools mailbox={mailbox} palette={palette} />}
      <MailboxIdeaChoice mailbox={mailbox} />
      {lowerEdge && <Image source={lowerEdge} resizeMode="stretch" fadeDuration={0} style={styles.lowerEdge} />}
      {messages}
      <MailboxDraftAttachments mailbox={mailbox} palette={palette} disabled={isBlocked} />
    </View>
  );
}

/**
 * The row that names who the letter is for, with the menu that opens from it. Whether the menu is
 * open is read from the screen's `panel`, so it closes when the screen moves to another panel.
 */
function Recipient({ screen }: { screen: SupportScreen }) {
  const { mailbox, panel, toggle, nameOf } = screen;
  const { draft, busy } = mailbox;
  const { palette } = useEnvelopeAppearance('support');
  const { s } = useSupportMailboxMetrics();
  // On a wrapper of its own, since the button's ref already goes to the tutorial. The wrapper has
  // `collapsable={false}` because Android may otherwise flatten a plain view away, and the menu
  // would have nothing to hold on to.
  const anchor = useRef<View>(null);
  const isOpen = panel === 'recipients';
  const contacts = useLetterContacts();
  // Without contacts there is nobody to pick, so the row stays disabled instead of opening an
  // empty menu.
  const isDisabled = busy || !contacts.length;
  // The tutorial is told whether the row can be pressed, so the target follows the same condition
  // as the button.
  const target = useTutorialTarget('create-envelope', !isDisabled);
  // Serves both the press and the menu's dismissal. It toggles, so as a dismissal it is right only
  // while the menu is open.
  const flip = () => toggle('recipients');
  return (
    <>
      <View ref={anchor} collapsable={false}>
        <Pressable
          ref={target}
          accessibilityRole="button"
          accessibilityLabel={t('Собеседник')}
          aria-expanded={isOpen}
          disabled={isDisabled}
          onPress={flip}
          style={[styles.recipient, { minHeight: Math.max(44, s(52)), borderColor: palette.line }]}
        >
          <OutlinePerson color={palette.accent} />
          <SectionText
            matchIos
            numberOfLines={1}
            style={{ flex: 1, color: palette.ink, fontSize: s(20), lineHeight: s(26) }}
          >
            {draft.peer ? t('Получатель: {0}', [nameOf(draft.peer)]) : t('Выберите близкого человека')}
          </SectionText>
          <Icon name="chevron" size={20} color={palette.muted} />
        </Pressable>
      </View>
      <RecipientMenu mailbox={mailbox} palette={palette} anchor={anchor} open={isOpen} onDismiss={flip} />
    </>
  );
}

/**
 * `control` and its `label` may shrink, so two long translations share the row instead of running
 * past its edge. Sizes passed through `s` are set inline, as they are known only while drawing;
 * what stands here is fixed.
 */
const styles = StyleSheet.create({
  leaves: { position: 'absolute', top: 0, right: -14, width: 95, height: 66 },
  whole: { width: '100%', height: '100%' },
  upperEdge: { width: '100%', height: 12 },
  lowerEdge: { width: '100%', height: 58 },
  field: { gap: 8 },
  row: { flexDirection: 'row', justifyContent: 'space-between', gap: 12 },
  control: { flexShrink: 1, flexDirection: 'row', alignItems: 'center', gap: 7, minHeight: 44 },
  label: { flexShrink: 1, fontSize: 17, lineHeight: 23 },
  disabled: { opacity: 0.5 },
  recipient: { flexDirection: 'row', alignItems: 'center', gap: 12, borderBottomWidth: 1 },
});
