/*
 * Draws the modal in which a letter is acted on: a menu first, then the questions that confirm a
 * removal or a recall. It keeps no state of its own. The step held in actions decides whether
 * nothing, the menu or a question is shown, and presses go back through actions, which then yields
 * the next step. envelopeRemoval supplies the wording for the current step, so the menu and the
 * questions draw on the same rules. While actions is busy, the buttons and the backdrop are
 * disabled.
 */
import { type ReactNode, useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { mailboxOpened, type SocialLetter } from '@/model/letters/social-letter';
import { useScreenInsets } from '@/platform/window-frame';
import { groupProps } from '@/ui/kit/controls/group-props';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { focusInto, menuKeys } from '@/ui/kit/keyboard/focus';
import { SectionText } from '@/ui/kit/text/section-text';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { useEnvelopeAppearance } from '../look/appearance';
import { EnvelopeContentPaper, useEnvelopeContentTheme } from '../look/content-paper';
import { envelopeRemoval, type RemovalStep } from './removal-rules';
import type { useEnvelopeActions } from './use-envelope-actions';

/**
 * The actions come from the component that renders the sheet and are not created here, so the
 * button that opens the sheet and the sheet itself share one step and one busy flag.
 */
type EnvelopeActionSheetProps = { letter: SocialLetter; actions: ReturnType<typeof useEnvelopeActions> };

/** What can be done with a letter, and the questions before one goes. */
export function EnvelopeActionSheet({ letter, actions }: EnvelopeActionSheetProps) {
  const { id } = useEnvelopeAppearance(letter.mode);
  // Used only by the sheet at the lower edge: with an inset of 34 its bottom padding becomes 12 +
  // 34 = 46, which replaces the 18 of the paper style there. A centred dialog keeps 18 on all
  // sides.
  const { bottom } = useScreenInsets();
  // Points at the card so that keyboard focus can be moved into it once the modal is shown.
  const card = useRef<View>(null);
  const { step, isBusy, close } = actions;
  // Has to stay below the hooks above: React needs the same hooks in the same order on each
  // render, whether the sheet is open or closed.
  if (!step) return null;
  const isMenu = step === 'menu';
  // The menu sits at the lower edge, and so does a question about deleting a letter for which
  // mailboxOpened is false. Both recall steps are centred whatever the letter's state, and the
  // other questions are centred once mailboxOpened is true.
  const isCentred = !isMenu && (isRecall(step) || mailboxOpened(letter));
  return (
    <SequencedModal transparent animationType="fade" onRequestClose={close} onShow={() => focusInto(card.current)}>
      <View style={[styles.room, isCentred && styles.middle]}>
        <MenuBackdrop color="#15101c73" disabled={isBusy} onDismiss={close} />
        <View
          ref={card}
          {...(isMenu ? { ...groupProps('menu', letter.title), ...menuKeys } : { 'aria-modal': true })}
          style={[styles.card, isCentred ? styles.dialog : styles.sheet]}
        >
          <EnvelopeContentPaper lookId={id} style={[styles.paper, !isCentred && { paddingBottom: 12 + bottom }]}>
            {!isCentred && <Handle />}
            {isMenu ? (
              <Menu letter={letter} actions={actions} />
            ) : (
              <Question letter={letter} actions={actions} step={step} isCentred={isCentred} />
            )}
          </EnvelopeContentPaper>
        </View>
      </View>
    </SequencedModal>
  );
}

const isRecall = (step: RemovalStep) => step === 'recall' || step === 'recall-delete';

/**
 * The removal entry only calls advance, which leads on to a question, while recall opens its own
 * step directly. Retrying and marking as a favourite run straight from the menu without a
 * question.
 */
function Menu({ letter, actions }: EnvelopeActionSheetProps) {
  const { isMailbox, isBusy, error, sendError, canFavorite } = actions;
  const { label, effect } = envelopeRemoval(letter, 'menu', isMailbox);
  const { from, status, secureFailure, declinedAt, favorite = false } = letter;
  const isOwn = from === 'me';
  // Sending again is offered only for one's own letter that is still pending, has no secureFailure
  // and was not declined. Since declinedAt is compared with undefined, even a time of 0 counts as
  // declined. Where canFavorite is true the entry is left out.
  const canRetry = !canFavorite && isOwn && status === 'pending' && !secureFailure && declinedAt === undefined;
  // An opened letter keeps its recall entry, but disabled and with a note giving the reason, so
  // that the entry does not vanish without explanation.
  const isSeen = mailboxOpened(letter);
  return (
    <>
      <Heading text={letter.title} />
      <Words text={t(effect)} />
      {canRetry && (
        <Item icon="send" label={t('Повторить отправку')} disabled={isBusy} onPress={() => void actions.retry()} />
      )}
      <Item icon="trash" label={t(label)} hasMore disabled={isBusy} onPress={actions.advance} />
      {isMailbox && isOwn && (
        <Item
          icon="back"
          label={t('Отозвать конверт')}
          note={isSeen ? t('Отозвать невозможно, конверт просмотрен') : undefined}
          disabled={isBusy || isSeen}
          onPress={() => actions.open('recall')}
        />
      )}
      {canFavorite && (
        <Item
          icon="heart"
          isFilled={favorite}
          label={t(favorite ? 'Убрать из избранного' : 'Добавить в избранное')}
          disabled={isBusy}
          onPress={() => void actions.toggleFavorite()}
        />
      )}
      <Item testID="dismiss-envelope-menu" icon="close" label={t('Отмена')} disabled={isBusy} onPress={actions.close} />
      <Failure text={error?.text || sendError} />
    </>
  );
}

/**
 * The record type demands a label for each step other than the menu, so adding a step to
 * RemovalStep fails to compile until it has one here. The texts are keys for t and are translated
 * where they are shown.
 */
const confirmations: Readonly<Record<Exclude<RemovalStep, 'menu'>, string>> = {
  delete: 'Подтвердить удаление',
  valuable: 'Удалить окончательно',
  recall: 'Отозвать конверт',
  'recall-delete': 'Отозвать и удалить',
};

type QuestionProps = EnvelopeActionSheetProps & { step: Exclude<RemovalStep, 'menu'>; isCentred: boolean };

/**
 * Being offline and being blocked are separate. Offline but not blocked, the confirm button still
 * works and the extra line says that the request goes out once there is a connection. Blocked, the
 * button is disabled, and if offline too, the line asks to connect to the server first.
 */
function Question({ letter, actions, step, isCentred }: QuestionProps) {
  const { isMailbox, isBusy, isOnline, isBlocked, error } = actions;
  const { label, effect } = envelopeRemoval(letter, step, isMailbox);
  // 'recall-delete' shows its label unchanged. Any other centred deletion asks 'Удалить у себя?',
  // and what remains, such as 'recall' or a deletion in the lower sheet, takes its label with a
  // question mark added.
  const title =
    step === 'recall-delete' ? t(label) : isCentred && !isRecall(step) ? t('Удалить у себя?') : `${t(label)}?`;
  return (
    <>
      {isCentred && <Badge icon={step === 'recall-delete' ? 'recallTrash' : 'trash'} />}
      <Heading text={title} isCentred={isCentred} />
      <Words text={t(effect)} isCentred={isCentred} />
      {!isOnline && (
        <Words
          isCentred={isCentred}
          text={t(
            isBlocked
              ? 'Для удаления подключитесь к серверу.'
              : 'Запрос на отзыв будет отправлен, когда появится связь.',
          )}
        />
      )}
      <Answer
        isStrong
        label={t(isBusy ? 'Удаляем…' : confirmations[step])}
        disabled={isBusy || isBlocked}
        onPress={actions.advance}
      />
      <Answer testID="dismiss-envelope-menu" label={t('Отмена')} disabled={isBusy} onPress={actions.close} />
      <Failure text={error?.text} />
    </>
  );
}

/**
 * Like the other small parts below, it reads its colours from useEnvelopeContentTheme and is
 * rendered only inside EnvelopeContentPaper.
 */
function Handle() {
  return <View style={[styles.handle, { backgroundColor: useEnvelopeContentTheme().edge }]} />;
}

function Badge({ icon }: { icon: IconName }) {
  const { edge, accent } = useEnvelopeContentTheme();
  return (
    <View style={[styles.badge, { borderColor: edge }]}>
      <Icon name={icon} size={24} color={accent} />
    </View>
  );
}

/**
 * Letter titles can be long, so the text is cut after three lines to leave room for the entries
 * below.
 */
function Heading({ text, isCentred = false }: { text: string; isCentred?: boolean }) {
  const { ink } = useEnvelopeContentTheme();
  return (
    <SectionText
      matchIos
      accessibilityRole="header"
      numberOfLines={3}
      style={[styles.heading, { color: ink }, isCentred && styles.centred]}
    >
      {text}
    </SectionText>
  );
}

function Words({ text, isCentred = false }: { text: string; isCentred?: boolean }) {
  const { muted } = useEnvelopeContentTheme();
  return (
    <SectionText matchIos style={[styles.words, { color: muted }, isCentred && styles.centred]}>
      {text}
    </SectionText>
  );
}

type ItemProps = {
  icon: IconName;
  label: string;
  onPress: () => void;
  disabled: boolean;
  /**
   * Draws the icon filled and in red instead of the ink colour, as for a letter that is already a
   * favourite.
   */
  isFilled?: boolean;
  /** Leads to a question. */
  hasMore?: boolean;
  /**
   * A second, muted line under the label. Undefined is allowed explicitly because the recall entry
   * passes it when there is nothing to explain.
   */
  note?: string | undefined;
  testID?: string;
};

/**
 * The text column takes all the free width, which pushes the chevron of an entry with hasMore to
 * the far edge. Pressed and disabled entries fade in the same way.
 */
function Item({ icon, label, onPress, disabled, isFilled = false, hasMore = false, note, testID }: ItemProps) {
  const { ink, muted, edge } = useEnvelopeContentTheme();
  return (
    <Pressable
      testID={testID}
      role="menuitem"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.item, { borderColor: edge }, (pressed || disabled) && styles.faded]}
    >
      <Icon name={icon} size={21} color={isFilled ? '#c63b44' : ink} filled={isFilled} />
      <View style={styles.fill}>
        <SectionText matchIos style={[styles.label, { color: ink }]}>
          {label}
        </SectionText>
        {note && (
          <SectionText matchIos style={[styles.note, { color: muted }]}>
            {note}
          </SectionText>
        )}
      </View>
      {hasMore && <Icon name="chevron" size={17} color={muted} />}
    </Pressable>
  );
}

type AnswerProps = { label: string; onPress: () => void; disabled: boolean; isStrong?: boolean; testID?: string };

/**
 * The weaker answer has a transparent border rather than none, so both buttons keep the same 1.5
 * border width and their labels line up.
 */
function Answer({ label, onPress, disabled, isStrong = false, testID }: AnswerProps): ReactNode {
  const { ink, accent } = useEnvelopeContentTheme();
  return (
    <Pressable
      testID={testID}
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.answer,
        { borderColor: isStrong ? accent : 'transparent' },
        (pressed || disabled) && styles.faded,
      ]}
    >
      <SectionText matchIos style={[styles.label, styles.centred, { color: isStrong ? accent : ink }]}>
        {label}
      </SectionText>
    </Pressable>
  );
}

/**
 * Renders nothing for undefined or an empty text. The hook comes before that return so that it
 * runs on every render. The text passes through visibleError first and is translated after that.
 */
function Failure({ text }: { text: string | undefined }) {
  const { isDark } = useEnvelopeContentTheme();
  if (!text) return null;
  return (
    <SectionText matchIos role="alert" style={[styles.words, { color: isDark ? '#ffc0c8' : '#a03840' }]}>
      {t(visibleError(text))}
    </SectionText>
  );
}

/**
 * Later entries in a style array win, so middle overrides the flex-end of room to centre a dialog.
 * The badge is a circle because its radius of 26 is half of its 52 side.
 */
const styles = StyleSheet.create({
  room: { flex: 1, alignItems: 'center', justifyContent: 'flex-end' },
  middle: { justifyContent: 'center', padding: 16 },
  card: { width: '100%', overflow: 'hidden' },
  dialog: { maxWidth: 375, borderRadius: 22 },
  sheet: { maxWidth: 470, borderTopLeftRadius: 22, borderTopRightRadius: 22 },
  paper: { gap: 8, padding: 18 },
  handle: { width: 40, height: 4, alignSelf: 'center', borderRadius: 2 },
  badge: {
    width: 52,
    height: 52,
    alignSelf: 'center',
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderRadius: 26,
  },
  heading: { fontFamily: 'serif', fontSize: 21, lineHeight: 27, fontWeight: '700' },
  words: { fontSize: 14, lineHeight: 20 },
  centred: { textAlign: 'center' },
  item: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: 48,
    paddingVertical: 6,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
  fill: { flex: 1 },
  label: { fontSize: 16, lineHeight: 21, fontWeight: '600' },
  note: { fontSize: 13, lineHeight: 18 },
  answer: { minHeight: 46, justifyContent: 'center', padding: 10, borderWidth: 1.5, borderRadius: 14 },
  faded: { opacity: 0.5 },
});
