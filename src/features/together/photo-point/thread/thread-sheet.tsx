/*
 * Renders the sheet of one photo thread. `useThread` holds the state and the actions, and the
 * sheet passes that one control object down to the parts it draws. The author of a finished thread
 * gets the outcome; everybody else, and an author who asks for more, gets the talk, wrapped in
 * `Reading` so that entries can be reported as read. A confirmation or the enlarged photo is laid
 * over it as an overlay. Within the talk, the photos report whether they are ready or gone, which
 * decides what is enabled.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useNoticeVisible } from '@/core/i18n/use-notice-visible';
import type { ToolEntry } from '@/model/activities/packet-text';
import { photoPointEntryQuestion } from '@/model/activities/photo-point/message-roles';
import { photoPointThreadTopic } from '@/model/activities/photo-point/presentation';
import { photoPointCardAuthor } from '@/model/activities/photo-point/thread-record';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useHeldUp } from '../../shared/use-held-up';
import { PhotoPointError, PhotoPointNote } from '../draft/notices';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointAction } from '../look/controls';
import { PhotoPointSurface } from '../look/surface';
import { TopicField } from '../look/topic-field';
import { MessagePhoto } from '../photo/message-photo';
import { PhotoPointOutcome } from '../photo/outcome';
import { PhotoPointThumbnail } from '../photo/thumbnail';
import type { Company } from './comments';
import { Confirmation } from './confirmation';
import { ForwardPhoto, LargePhoto, ThreadPhotos } from './photos';
import { PointRow } from './point-list';
import { photoAt, slotOf } from './questions';
import { Reading } from './reading';
import { Asked, LastWord, resultLine, Sign } from './result';
import { Composer, MainStep, OpenComposer } from './steps';
import { type ThreadControl, type ThreadProps, useThread } from './use-thread';

export type PhotoPointSheetProps = ThreadProps & {
  /** Told which entries the user has had before their eyes. */
  onReadEntries: (entries: readonly ToolEntry[]) => void;
  company: Company;
  /**
   * Gets the entry that holds the photo: the outcome passes the one its point lies on, or the root
   * when that photo is missing.
   */
  onForwardPhoto: (entry: ToolEntry) => void;
  /** Begins a new photo; nothing where the user may not. */
  onNew?: (() => void) | undefined;
  onClose: () => void;
};

/** What people ask and answer about one photo. */
export function PhotoPointSheet(props: PhotoPointSheetProps) {
  const { onClose, company, onForwardPhoto } = props;
  const { talk } = usePhotoPointLook();
  const control = useThread(props);
  // `Reading` is open only while the app is visible and neither a confirmation nor the large photo
  // covers the talk.
  const isVisible = useAppVisible();
  const { question, number, isBusy, isFinished, hasAgreed, hasMore, isComparing, isInvited, isLarge, asked } = control;
  // Other members see the result inside `Talk` instead. `hasMore` brings the author back to the
  // talk after the end.
  const isOutcome = isFinished && !hasMore && control.isAuthor;
  const isTalk = !!question && !isFinished && !hasAgreed && !isInvited && !isComparing;
  // After the end the full discussion is opened from the result, so the first step back clears
  // `hasMore` and only the next one closes the sheet.
  const back = () => {
    if (isFinished && hasMore) control.toggleMore();
    else onClose();
  };
  return (
    <PhotoPointSurface
      title={titleOf(control)}
      subtitle={isTalk && talk.subtitle ? t(talk.subtitle) : undefined}
      number={isTalk ? number : undefined}
      stage={isOutcome ? 'finished' : isComparing ? 'comparison' : 'discussion'}
      busy={isBusy}
      onMenu={control.toggleMore}
      overlay={
        asked ? (
          <Confirmation control={control} company={company} />
        ) : isLarge ? (
          <LargePhoto control={control} />
        ) : undefined
      }
      onOverlayClose={() => {
        // A send that is under way keeps its overlay. Otherwise the confirmation goes first, as it
        // takes precedence over the large photo: if both are set, closing it uncovers the photo,
        // and a second close removes that.
        if (isBusy) return;
        if (asked) control.ask(undefined);
        else control.enlarge(undefined);
      }}
      onClose={back}
    >
      {isOutcome ? (
        <Outcome control={control} onForward={onForwardPhoto} onClose={onClose} />
      ) : (
        <Reading isOpen={isVisible && !asked && !isLarge} onRead={props.onReadEntries}>
          <Talk {...props} control={control} />
        </Reading>
      )}
    </PhotoPointSurface>
  );
}

/**
 * The first match wins, so the order counts. An invited member with a single question already has
 * `question` set and would read its number as the title if that check came before `isInvited`.
 * Likewise a finished thread with `hasMore` must be caught before the plain `isFinished`.
 */
function titleOf(control: ThreadControl): string {
  const { isInvited, isFinished, hasMore, hasAgreed, isComparing, question, number, thread } = control;
  if (isFinished && hasMore) return t('Обсуждение и комментарии');
  if (isInvited || isFinished) return t('Покажи где');
  if (hasAgreed) return t('Мой выбор');
  if (isComparing) return t('Сравнить с фото');
  if (question) return t('Точка №{0}', [number]);
  return t(thread.comparison ? 'Сравнить с фото' : 'Покажи где');
}

type OutcomeProps = { control: ThreadControl; onForward: (entry: ToolEntry) => void; onClose: () => void };

function Outcome({ control, onForward, onClose }: OutcomeProps) {
  const { chat, thread, question, isBusy, enlarge } = control;
  const isHeldUp = useHeldUp(chat, thread.finished ? [thread.finished] : []);
  // `question` can be undefined here, while the photo lookup and the thumbnail still need a point.
  // This one has no `photo` field, like the marks that `putMark` makes for slot 0.
  const point = question?.point ?? { x: 0.5, y: 0.5 };
  // Undefined when the photo of the point was deleted: then there is no thumbnail, and forwarding
  // falls back to the root.
  const photo = photoAt(thread, point);
  return (
    <PhotoPointOutcome
      number={question?.number}
      description={question ? photoPointEntryQuestion(question.entry).text : ''}
      disabled={isBusy}
      isHeldUp={isHeldUp}
      onForward={() => onForward(photo ?? thread.root)}
      thumbnail={size =>
        photo && (
          <MessagePhoto chat={chat} message={photo.message} size={size} onBack={onClose}>
            {loaded => (
              <PhotoPointThumbnail
                {...size}
                key={loaded.url}
                photo={loaded}
                point={point}
                number={question?.number ?? 1}
                disabled={isBusy}
                onPress={() => enlarge(slotOf(point))}
              />
            )}
          </MessagePhoto>
        )
      }
    />
  );
}

function Talk(props: PhotoPointSheetProps & { control: ThreadControl }) {
  const { control, company, onForwardPhoto, onNew, onClose } = props;
  const {
    thread,
    question,
    mark,
    isBusy,
    isFinished,
    hasAgreed,
    hasMore,
    isComparing,
    isInvited,
    canAsk,
    error,
    notice,
    hasLeftWords,
  } = control;
  const isNew = useNoticeVisible(notice);
  const [isReady, setReady] = useState(false);
  // `now` means that the photo may still come, `forever` that it won't. The photos clear it by
  // reporting `isGone` as false.
  const [gone, setGone] = useState<'now' | 'forever'>();
  // The fixed key lets React recognize this element in both returns below and while its siblings
  // come and go.
  const photos = (
    <ThreadPhotos
      key="photos"
      control={control}
      onReady={() => setReady(true)}
      onGone={(isGone, isForGood) => setGone(isGone ? (isForGood ? 'forever' : 'now') : undefined)}
      onClose={onClose}
      onForward={onForwardPhoto}
    />
  );
  // With a comparison there is a second photo to talk about, and a photo gone for good must not
  // block the thread, so both cases go on to the full page.
  if (gone === 'now' && !thread.comparison) {
    // In the same place as below: else it is another one, which loads the photo again, and so without end.
    return (
      <View testID="photo-point-sheet" style={styles.page}>
        {photos}
      </View>
    );
  }

  // Steps wait for the photo, so nobody decides about a picture that isn't there yet. There are
  // two exceptions: a photo gone for good would block them forever, and an agreement can be taken
  // back without looking.
  const isOff = isBusy || !(isReady || gone === 'forever' || hasAgreed);
  const isResult = isFinished && !hasMore;
  const canTalk = !!question && control.may.comment(question);
  // A mark with a point opens the composer for a new question. A mark without one leaves
  // `question` undefined, so `canTalk` is false and nothing can be written yet. For an existing
  // question the user must have started writing, and the question must be open.
  const isWriting = mark?.point ? canAsk : canTalk && control.isWriting && control.isOpen;
  const hasSteps = canTalk && !isComparing;
  // Undefined as long as nothing has been asked; then the topic field is shown, and `send`
  // combines its text with the first question.
  const first = thread.initialQuestion ?? thread.questions[0]?.entry;
  // An invited member sees a single question through `Asked`, and the list would repeat it. With
  // two questions none is selected yet, so `question` is undefined and the list is shown for
  // choosing.
  const isListed = !isResult && !(isInvited && question);
  // Once there are two questions, the hint to choose one waits for a choice made here; opening at
  // `initialQuestion` isn't enough, as it leaves `isChosen` false.
  return (
    <View testID="photo-point-sheet" style={styles.page}>
      {hasMore && thread.comparison && !isFinished && !isComparing && (
        <PhotoPointAction label={t('Сравнить с фото')} icon="layers" run={control.compareAgain} />
      )}
      {!first && (
        <TopicField
          id="photo-point-topic"
          placeholder={t('Тема обсуждения')}
          editable={canAsk && !isOff}
          value={control.topic}
          onChange={control.name}
        />
      )}
      {isInvited && (
        <Sign icon="people" title={t('Вы участник')} text={t('Посмотрите на фото и поддержите нужную точку.')} />
      )}
      {isResult && (
        <Sign
          id="photo-point-finished"
          icon="thumb"
          title={t('Обсуждение завершено')}
          text={resultLine(control, question)}
        />
      )}
      {mark && (
        // One line for both: the photo mustn't move under the finger.
        <PhotoPointNote
          id={mark.point ? 'photo-point-new-marker' : 'photo-point-placement-hint'}
          text={mark.point ? 'Новая отметка' : 'Выберите место на фото'}
        />
      )}
      {photos}
      {first && (!question || mark || hasMore || isComparing) && (
        <Topic control={control} company={company} first={first} />
      )}
      {mark && (
        <PhotoPointAction
          id="photo-point-placement-cancel"
          label={t('Отмена')}
          disabled={isBusy}
          run={control.dropMark}
        />
      )}
      {isInvited && question && <Asked question={question} company={company} />}
      {isResult && <LastWord control={control} company={company} />}
      {isListed &&
        !mark &&
        thread.questions.map(each => (
          <PointRow key={each.number} control={control} question={each} company={company} onClose={onClose} />
        ))}
      {isWriting && <Composer control={control} disabled={isBusy} />}
      {!isFinished && !mark && (hasSteps || hasAgreed) && (
        <>
          {!isWriting && canAsk && <OpenComposer control={control} disabled={isOff} />}
          <MainStep control={control} disabled={isOff} />
        </>
      )}
      {canAsk && !mark && !control.hasChoice && thread.questions.length > 1 && (
        <PhotoPointNote id="photo-point-choice-required" text="Выберите одну из отметок для согласования" />
      )}
      {hasAgreed && (
        <>
          <PhotoPointNote id="photo-point-agreement-saved" text="Согласие сохранено" />
          <PhotoPointNote text="Другие участники могут продолжать обсуждение" />
        </>
      )}
      {hasMore && !isFinished && canAsk && !mark && (
        <PhotoPointAction
          id="photo-point-add-discussion"
          label={t('Добавить точку')}
          icon="pin"
          disabled={isOff}
          run={() => control.add(control.slot)}
        />
      )}
      {hasMore && !thread.comparison && <ForwardPhoto disabled={isBusy} run={() => onForwardPhoto(thread.root)} />}
      {hasMore && isFinished && onNew && (
        <PhotoPointAction id="photo-point-new-card" label={t('Новая карточка')} disabled={isBusy} run={onNew} />
      )}
      <PhotoPointError id="photo-point-error" text={error} />
      {hasLeftWords && <PhotoPointNote id="photo-point-words" text="Ваши слова ждут в поле сообщения чата." />}
      {isNew && !isFinished && !hasAgreed && <PhotoPointNote id="photo-point-saved" text={notice} />}
    </View>
  );
}

/** What all this is about, and who asks. */
function Topic({ control, company, first }: { control: ThreadControl; company: Company; first: ToolEntry }) {
  const { ink, muted, titleFont } = usePhotoPointLook();
  const { thread, own, isComparing } = control;
  // Derived from the whole thread, not from `first`, which only supplies the title during a
  // comparison.
  const author = photoPointCardAuthor(thread);
  return (
    <View style={styles.heading}>
      <SectionText
        testID="photo-point-topic-title"
        accessibilityRole="header"
        style={[styles.title, { color: ink, fontFamily: titleFont }]}
      >
        {isComparing ? photoPointEntryQuestion(first).text : photoPointThreadTopic(thread, t('Покажи где'))}
      </SectionText>
      <SectionText testID="photo-point-topic-author" style={{ color: muted }}>
        {company.nameOf(author) + (author === own ? ` · ${t('автор карточки')}` : '')}
      </SectionText>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { gap: uiSize(12) },
  heading: { gap: uiSize(2) },
  title: { fontSize: uiSize(20), fontWeight: '700' },
});
