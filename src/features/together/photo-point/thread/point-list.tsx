/*
 * Draws one question of the thread as a row that folds out into its full text, the people who
 * agreed and the comments. PointRow derives what it shows from the ThreadControl and the thread on
 * each render and keeps no state of its own; presses go back to the control, which then changes
 * what is selected or enlarged. While folded, the row shows an excerpt of the last word, or of the
 * question if there is none. Texts shown whole are wrapped in Readable, which is how the page
 * learns that they were read.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { photoPointEntryQuestion } from '@/model/activities/photo-point/message-roles';
import type { PhotoPointQuestionRecord } from '@/model/activities/photo-point/thread-record';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useNewEntries } from '../../seen/use-seen';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointPanel, Tick } from '../look/controls';
import { PhotoPointIcon } from '../look/icon';
import { MessagePhoto } from '../photo/message-photo';
import { PhotoPointThumbnail } from '../photo/thumbnail';
import { Comments, type Company, Face, timeOf } from './comments';
import { commentsOf, commentText, keyOf, photoAt, slotOf } from './questions';
import { Readable } from './reading';
import type { ThreadControl } from './use-thread';

/**
 * onClose serves only as the back action of the thumbnail's MessagePhoto; folding the row goes
 * through the control.
 */
type PointRowProps = {
  control: ThreadControl;
  question: PhotoPointQuestionRecord;
  company: Company;
  onClose: () => void;
};

/**
 * Marks the chosen point's dot and also fills the badge that counts agreements.
 */
const FINAL_GREEN = '#229e48';
const RED = '#e53935';
/**
 * Given both to MessagePhoto and to the thumbnail, so the loading box and the drawn picture keep
 * the same size.
 */
const THUMBNAIL = { width: 90, height: 73 };
/** The longest text that a row shows before it is opened. */
const EXCERPT = 240;
/**
 * Matches what a cut leaves at the end: a space with up to 30 characters after it, or the first
 * half of a surrogate pair. The group is optional, so the pattern also matches the bare end and
 * the ellipsis is always added. A last word longer than 30 characters is kept in its cut form, and
 * the surrogate branch then prevents half an emoji from being shown.
 */
const CUT_WORD = /(?:\s\S{0,30}|[\ud800-\udbff])?$/;

/** One question, and what people said about it. */
export function PointRow({ control, question, company, onClose }: PointRowProps) {
  const { talk, ink, muted, accent, line, primary, onAccent, titleFont } = usePhotoPointLook();
  const { chat, thread, own, isBusy, isOpen, isFinished, hasAgreed, hasMore, select, may } = control;
  const { entry, number } = question;
  const comments = commentsOf(question);
  // The agreements are pairs of a member and what they agreed to. The filtered pairs feed both the
  // count badge and the list of names, so the two can't differ.
  const agreed = [...thread.agreements].filter(([, { questionKey }]) => questionKey === keyOf(question));
  // One group of entries goes in, so the first number that comes back belongs to this question; 0
  // stands in until there is one. Agreements without words are not in `comments` and so don't
  // count as unread.
  const [unread = 0] = useNewEntries([{ activity: 'point', chat, entries: comments.map(comment => comment.entry) }]);
  const isSelected = control.isLookedAt(question);
  const isFinal = thread.finished?.questionKey === keyOf(question);
  // The key alone isn't enough: hasAgreed must hold as well before the row is titled and outlined
  // as the user's choice.
  const isMine = hasAgreed && control.agreement?.questionKey === keyOf(question);
  // Being selected doesn't open a row by itself. It also takes isOpen, or a finished thread with
  // hasMore; otherwise the selected row keeps its excerpt and only gets the accent border.
  const isUnfolded = isSelected && (isOpen || (isFinished && hasMore));
  // Can be missing, and much below depends on that: without a last word the row shows the
  // question's own author and text, a dot or sign instead of a face, and an arrow instead of a
  // time.
  const last = control.lastWordOf(question);
  const author = company.nameOf((last?.entry ?? entry).author);
  const asked = photoPointEntryQuestion(entry).text;
  // The spoken label names whoever placed the point, even when the visible title shows the person
  // who commented last.
  const label =
    entry.author === own
      ? t('Точка №{0}, поставили вы', [number])
      : t('Точка №{0}, поставил {1}', [number, company.nameOf(entry.author)]);
  // The first case that fits wins: the user's own choice, then the look's wording for other points
  // once the user has agreed, then the name of the last commenter. Point 3 without comments and
  // without an agreement becomes "№3 · " and the name of its author.
  const title = isMine
    ? t('Поддержана точка №{0}', [number])
    : hasAgreed && talk.otherPoint
      ? t(talk.otherPoint, [number])
      : last
        ? author
        : `${t('№{0}', [number])} · ${author}`;
  // Only a press on the row passes true; the thumbnail here and the markers on the photo select
  // without it.
  const press = () => select(question, true);
  // Undefined when the point was on a second photo that is gone. The thumbnail is then left out,
  // which keeps the point from being drawn on the wrong photo.
  const photo = photoAt(thread, question.point);
  return (
    <PhotoPointPanel id="photo-point-question" style={(isMine || isSelected) && { borderColor: accent }}>
      <View style={styles.row}>
        {hasAgreed && talk.agreed === 'points' && !isOpen && photo && (
          <MessagePhoto chat={chat} message={photo.message} size={THUMBNAIL} onBack={onClose}>
            {loaded => (
              <PhotoPointThumbnail
                key={loaded.url}
                photo={loaded}
                point={question.point}
                number={number}
                {...THUMBNAIL}
                disabled={isBusy}
                onPress={() => {
                  // Selecting comes along with enlarging because the large photo draws the point
                  // of the control's selected question, not one that is handed to it.
                  select(question);
                  control.enlarge(slotOf(question.point));
                }}
              />
            )}
          </MessagePhoto>
        )}
        <PhotoPointButton
          id="photo-point-question-select"
          label={label}
          isSelected={isSelected}
          isExpanded={isUnfolded}
          disabled={isBusy}
          onPress={press}
          style={styles.press}
        >
          {last ? (
            <Face of={last.entry.author} company={company} />
          ) : hasAgreed ? (
            <SectionText style={[styles.sign, { color: accent }]}>{isMine ? '◉' : '○'}</SectionText>
          ) : (
            <PhotoPointIcon name="dot" size={18} color={isFinal ? FINAL_GREEN : RED} />
          )}
          <View style={styles.words}>
            <SectionText style={[styles.name, { color: ink, fontFamily: titleFont }]}>{title}</SectionText>
            {!isUnfolded && (
              <Excerpt
                id={last ? 'photo-point-comment-preview' : 'photo-point-first-comment'}
                entry={last?.entry ?? entry}
                text={last ? commentText(last) : asked}
                color={last ? ink : muted}
              />
            )}
          </View>
          {last && <SectionText style={[styles.small, { color: muted }]}>{timeOf(last.entry)}</SectionText>}
          <Count
            id="photo-point-unread-count"
            label={t('Непрочитанные комментарии')}
            count={unread}
            color={primary}
            figures={onAccent}
          />
          <Count
            id="photo-point-agreement-count"
            label={t('Согласились')}
            count={agreed.length}
            color={FINAL_GREEN}
            figures="#ffffff"
          />
          {isSelected && thread.questions.length > 1 && (
            <View testID="photo-point-selected-check" accessibilityLabel={t('Выбрана точка №{0}', [number])}>
              <Tick />
            </View>
          )}
          {!last && <SectionText style={{ color: muted }}>{isUnfolded ? '⌃' : '⌄'}</SectionText>}
        </PhotoPointButton>
      </View>
      {isUnfolded && (
        <View testID="photo-point-selected-content" style={styles.content}>
          <View style={[styles.row, styles.asked, { borderColor: line }]}>
            <View style={styles.question}>
              <Readable entry={entry}>
                <SectionText
                  selectable
                  testID="photo-point-question-description"
                  style={[styles.asking, { color: ink }]}
                >
                  {asked}
                </SectionText>
              </Readable>
            </View>
            {may.remove(question) && (
              <PhotoPointButton
                id="photo-point-delete"
                label={t('Удалить отметку')}
                disabled={isBusy}
                onPress={() => control.ask('remove')}
              >
                <PhotoPointIcon name="trash" size={22} color={muted} />
              </PhotoPointButton>
            )}
          </View>
          {agreed.map(([member]) => (
            <SectionText key={member} testID="photo-point-agreed-badge" style={styles.agreed}>
              {`✓ ${member === own ? t('Вы согласились') : `${company.nameOf(member)} · ${t('Согласен')}`}`}
            </SectionText>
          ))}
          <Comments comments={comments} company={company} isFolded={control.isFolded} onFold={control.fold} />
        </View>
      )}
    </PhotoPointPanel>
  );
}

/**
 * `id` ends up as the testID, which tells a previewed comment from a previewed question. `entry`
 * matters only when the text fits whole.
 */
type ExcerptProps = { id: string; entry: ToolEntry; text: string; color: string };

/** How a text begins. A longer one is read once its question is opened. */
function Excerpt({ id, entry, text, color }: ExcerptProps) {
  // Length is counted in UTF-16 units: 240 still counts as whole, 241 is cut.
  const isWhole = text.length <= EXCERPT;
  // If the cut falls four letters into a word, the 240 characters lose those four and the space
  // before them, then gain the ellipsis: 240 - 5 + 1 = 236.
  const words = (
    <SectionText testID={id} style={[styles.text, { color }]}>
      {isWhole ? text : text.slice(0, EXCERPT).replace(CUT_WORD, '…')}
    </SectionText>
  );
  // A shortened text gets no Readable, so seeing the excerpt doesn't report the entry as read.
  return isWhole ? <Readable entry={entry}>{words}</Readable> : words;
}

type CountProps = { id: string; label: string; count: number; color: string; figures: string };

/**
 * The label and the number are joined for screen readers, so two agreements are read as
 * "Согласились: 2".
 */
function Count({ id, label, count, color, figures }: CountProps) {
  // Zero draws no badge, which lets PointRow pass its counts in without checking them.
  if (!count) return null;
  return (
    <View testID={id} accessibilityLabel={`${label}: ${count}`} style={[styles.count, { backgroundColor: color }]}>
      <SectionText matchIos style={[styles.figures, { color: figures }]}>
        {count}
      </SectionText>
    </View>
  );
}

/**
 * The radius of a count badge is half its height, 11 of 22, so a single figure sits in a circle.
 * The padding of 6 on both sides leaves 10 inside the minimum width; wider numbers stretch the
 * badge into a pill.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  press: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: uiSize(10), minHeight: uiSize(44) },
  sign: { fontSize: uiSize(20) },
  words: { flex: 1, gap: uiSize(2) },
  name: { fontSize: uiSize(16), fontWeight: '700' },
  text: { fontSize: uiSize(16), lineHeight: uiSize(21) },
  small: { fontSize: uiSize(12) },
  count: {
    minWidth: uiSize(22),
    height: uiSize(22),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(6),
    borderRadius: uiSize(11),
  },
  figures: { fontSize: uiSize(12), fontWeight: '700' },
  content: { gap: uiSize(8) },
  asked: { paddingTop: uiSize(8), borderTopWidth: 1 },
  question: { flex: 1 },
  asking: { fontSize: uiSize(17), lineHeight: uiSize(22) },
  agreed: {
    alignSelf: 'flex-start',
    paddingHorizontal: uiSize(10),
    paddingVertical: uiSize(4),
    borderRadius: uiSize(11),
    overflow: 'hidden',
    fontSize: uiSize(13),
    color: '#1b6f30',
    backgroundColor: '#dff3d7',
  },
});
