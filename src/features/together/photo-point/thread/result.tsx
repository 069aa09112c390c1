/*
 * Supplies the panels and lines that present a question and the outcome of a thread. Asked and
 * LastWord both work out which text belongs to an entry and pass the two on to Words, which adds
 * the face, name and time and reports the text as read through Readable. LastWord and resultLine
 * read the thread from the ThreadControl, while Sign only lays out what it is given.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { photoPointEntryQuestion } from '@/model/activities/photo-point/message-roles';
import type { PhotoPointQuestionRecord } from '@/model/activities/photo-point/thread-record';
import { photoPointCardAuthor } from '@/model/activities/photo-point/thread-record';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointPanel } from '../look/controls';
import { PhotoPointIcon, type PhotoPointIconName } from '../look/icon';
import { type Company, Face, timeOf } from './comments';
import { commentsOf, commentText } from './questions';
import { Readable } from './reading';
import type { ThreadControl } from './use-thread';

/**
 * `id` is optional because it only becomes the testID; nothing in the layout depends on it.
 */
type SignProps = { id?: string; icon: PhotoPointIconName; title: string; text: string };

/** Says in two lines what this is. */
export function Sign({ id, icon, title, text }: SignProps) {
  const { ink, muted, accent, titleFont } = usePhotoPointLook();
  return (
    <View testID={id} style={styles.sign}>
      <PhotoPointIcon name={icon} size={34} color={accent} />
      <View style={styles.words}>
        <SectionText accessibilityRole="header" style={[styles.title, { color: ink, fontFamily: titleFont }]}>
          {title}
        </SectionText>
        <SectionText style={[styles.text, { color: muted }]}>{text}</SectionText>
      </View>
    </View>
  );
}

/** The question that somebody is asked. */
export function Asked({ question: { entry }, company }: { question: PhotoPointQuestionRecord; company: Company }) {
  // The text comes out of photoPointEntryQuestion and not straight from the message, the same way
  // as in PointRow, so a question reads alike in both.
  return (
    <PhotoPointPanel id="photo-point-first-comment">
      <Words entry={entry} text={photoPointEntryQuestion(entry).text} company={company} />
    </PhotoPointPanel>
  );
}

/**
 * Text and entry come separately because the text may be just a part of the message: commentText
 * drops the first line of an agreement. The entry still gives the author, the time and the
 * identity for reading. Readable encloses the text alone, so it is the middle of the text that has
 * to come into sight, not that of the face or caption.
 */
function Words({ entry, text, company }: { entry: ToolEntry; text: string; company: Company }) {
  const { ink, muted } = usePhotoPointLook();
  return (
    <View style={styles.sign}>
      <Face of={entry.author} company={company} />
      <View style={styles.words}>
        <SectionText
          style={[styles.caption, { color: muted }]}
        >{`${company.nameOf(entry.author)} · ${timeOf(entry)}`}</SectionText>
        <Readable entry={entry}>
          <SectionText selectable style={[styles.text, { color: ink }]}>
            {text}
          </SectionText>
        </Readable>
      </View>
    </View>
  );
}

/**
 * Names a number only when there is both a chosen question and a finished thread; with number 2 it
 * says "Автор выбрал точку №2". It doesn't compare `chosen` with the finished key, so the caller
 * has to pass the right question.
 */
export const resultLine = ({ thread }: ThreadControl, chosen: PhotoPointQuestionRecord | undefined) =>
  chosen && thread.finished ? t('Автор выбрал точку №{0}', [chosen.number]) : t('Результат');

/** What others than the author see in the end: what the author said last about the place that they chose. */
export function LastWord({ control, company }: { control: ThreadControl; company: Company }) {
  const { muted, line } = usePhotoPointLook();
  // toggleMore belongs to the bottom row with the lock: although that row says that comments are
  // off, it can be pressed.
  const { thread, question, toggleMore } = control;
  if (!question) return null;
  // This is the author of the whole card, who needn't be the one who asked the selected question.
  const author = photoPointCardAuthor(thread);
  // Searches from the end and stops at the card author's latest comment. Bare decisions were
  // already filtered out by commentsOf, but an agreement with words after its first line counts.
  const comment = commentsOf(question).findLast(({ entry }) => entry.author === author);
  // If the card author said nothing here, the question itself is shown. Somebody else may have
  // written it, so the caption above is chosen by the entry's author and not by whether a comment
  // was found.
  const entry = comment?.entry ?? question.entry;
  return (
    <PhotoPointPanel>
      <SectionText style={[styles.caption, { color: muted }]}>
        {t(entry.author === author ? 'Комментарий автора' : 'Комментарий к точке')}
      </SectionText>
      <Words
        entry={entry}
        text={comment ? commentText(comment) : photoPointEntryQuestion(entry).text}
        company={company}
      />
      <PhotoPointButton
        label={t('Обсуждение и комментарии')}
        onPress={toggleMore}
        style={[styles.locked, { borderColor: line }]}
      >
        <PhotoPointIcon name="lock" size={20} color={muted} />
        <SectionText style={[styles.text, { color: muted }]}>{t('Комментарии отключены')}</SectionText>
        <PhotoPointIcon name="chevron" size={16} color={muted} />
      </PhotoPointButton>
    </PhotoPointPanel>
  );
}

const styles = StyleSheet.create({
  sign: { flexDirection: 'row', alignItems: 'center', gap: uiSize(12) },
  words: { flex: 1, gap: uiSize(2) },
  title: { fontSize: uiSize(20), fontWeight: '700' },
  text: { flexShrink: 1, fontSize: uiSize(16), lineHeight: uiSize(21) },
  caption: { fontSize: uiSize(13) },
  locked: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(8),
    minHeight: uiSize(44),
    paddingTop: uiSize(8),
    borderTopWidth: 1,
  },
});
