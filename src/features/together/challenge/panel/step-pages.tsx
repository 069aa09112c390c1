/*
 * Holds the pages on which a step is completed and sent, and the one on which a step carried over
 * from elsewhere gets its new group. `StepPage` serves a first step and an answer, before and in
 * the preview, and works out from the session which of these it is. Picture and comment live in
 * the draft, so changing between the pages keeps them. `sendStep` and `settleInTarget` do the work
 * at the end; the pages only decide when they may be called.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { CHALLENGE_COMMENT_LIMIT } from '@/model/activities/challenge/packet';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { ChallengeButton } from '../look/button';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { ChallengeField } from '../look/field';
import { Glyph } from '../look/glyph';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow } from '../look/row';
import { ChallengeSurface } from '../look/surface';
import { Words } from '../look/words';
import { OwnMedium } from '../media/own-medium';
import { StepStill } from '../media/step-medium';
import { settleInTarget } from '../session/new-challenge';
import { pickStep, sendStep } from '../session/own-step';
import type { ChallengeSession } from '../session/use-challenge-session';
import { GoneNote, SessionPage, type SessionProps } from './session-page';

/** What people are asked to do. */
export const taskOf = ({ isCreating, draft, thread }: ChallengeSession): string | undefined =>
  (isCreating && draft.form.description.trim()) || thread?.root.packet.description;

/** The user's own step: the first one of a new challenge, or an answer. */
export function StepPage({ session }: SessionProps) {
  // `isCreating` separates a new challenge from an answer, `page` the preview from the page before
  // it. `taskOf` follows the same split: a new challenge shows the text of its draft, and an empty
  // one falls through to the thread's description.
  const { page, isCreating, isLocked, open } = session;
  const { isBusy } = session.work;
  const { media, form, isExampleDue, edit } = session.draft;
  const { step } = useChallengeLook();
  const isPreview = page === 'preview';
  // A locked draft counts as having its step even when the medium is no longer at hand.
  const hasStep = !!media.first || isLocked;
  // A new challenge needs no thread, so `over` stays false for it. For an answer, a missing thread
  // means the challenge was deleted, and a completed one is over too. Both show a notice and
  // disable the main button.
  const { thread } = session;
  /** Why no answer counts any more. */
  const over = !isCreating && (thread ? thread.completed && 'Челендж уже завершён' : 'Этот челендж удалён.');
  // Locked comes first, since sending goes on the same way for a new challenge and an answer.
  const action = isLocked ? t('Продолжить отправку') : isCreating ? t('Запустить челендж') : t('Отправить');
  // Built once and placed either above or below the buttons for picking, as the look wants.
  const comment = (
    <ChallengeField
      id="challenge-comment"
      label={t('Подпись · необязательно')}
      value={form.comment}
      onChange={text => edit({ comment: text })}
      maxLength={CHALLENGE_COMMENT_LIMIT}
      disabled={isLocked}
    />
  );
  // In the preview those buttons are gone, so the comment keeps its usual spot there.
  const isCommentLast = step.isCommentLast && !isPreview;
  // The main button has two jobs. Without a step it is unmarked, asks for a photo or video and
  // opens 'source'; with one it sends. An example that is still due disables it in either case
  // until the file is picked again with the button further down.
  return (
    <SessionPage
      session={session}
      scene={isPreview ? 'preview' : 'first'}
      title={isCreating ? t('Первый шаг') : t('Добавить свой шаг')}
      subtitle={isPreview ? undefined : taskOf(session)}
      actions={[
        {
          id: 'challenge-send',
          label: hasStep ? action : t('Добавьте фото или видео'),
          primary: true,
          disabled: isExampleDue || !!over,
          isUnmarked: !hasStep,
          // `sendStep` is not awaited; progress and errors come back through the session's `work`,
          // which `SessionPage` shows.
          onPress: () => (hasStep ? void sendStep(session) : open('source')),
        },
      ]}
    >
      {over && (
        <Words accessibilityRole="alert" centred bold>
          {t(over)}
        </Words>
      )}
      <GoneNote session={session} />
      <StepMedium session={session} />
      {isExampleDue && (
        <>
          <Words>{t('Выберите снова тот же файл примера')}</Words>
          <ChallengeButton
            id="challenge-reselect-example"
            label={t('Галерея')}
            primary
            disabled={isBusy}
            onPress={() => void pickStep(session, 'gallery', 'example')}
          />
        </>
      )}
      {form.source && <Words centred>{`${t('Автор шага')} · ${form.source.authorName}`}</Words>}
      {!isCommentLast && comment}
      {!isLocked && !isPreview && (
        <View style={styles.row}>
          <ChallengeButton
            id="challenge-source"
            label={t('Снять')}
            icon="camera"
            disabled={isBusy}
            isShared
            isSmall
            onPress={() => open('source')}
          />
          <ChallengeButton
            id="challenge-gallery"
            label={t('Из галереи')}
            icon="photo"
            disabled={isBusy}
            isShared
            isSmall
            onPress={() => void pickStep(session, 'gallery')}
          />
        </View>
      )}
      {isCommentLast && comment}
    </SessionPage>
  );
}

/** The photo or video, and on it what takes another one. */
function StepMedium({ session }: SessionProps) {
  // Shows the medium of the step, with one control on it at most, depending on the page.
  const { page, chat, isLocked, open } = session;
  const { isBusy } = session.work;
  const { media, saved } = session.draft;
  const { step } = useChallengeLook();
  // Only a medium at hand in a draft that isn't locked can still be changed; once locked, neither
  // control appears.
  const isOwn = !!media.first && !isLocked;
  // The own medium goes first, then the still of a challenge already started, and last the empty
  // frame, which is a button itself. On 'first' the cross clears the slot and the frame falls back
  // to one of the other two. On 'preview' the badge opens 'source' without clearing, so the old
  // medium stays until another one takes its slot.
  return (
    <View style={styles.medium}>
      <PhotoFrame>
        {media.first ? (
          <OwnMedium medium={media.first} />
        ) : saved.started ? (
          <StepStill chat={chat} entry={saved.started.root.entry} />
        ) : (
          <EmptyFrame disabled={isBusy} onPress={() => open('source')} />
        )}
      </PhotoFrame>
      {isOwn && page === 'first' && (
        <IconButton
          testID="challenge-remove-first"
          icon="close"
          size={18}
          color="#ffffff"
          label={t('Очистить')}
          disabled={isBusy}
          onPress={() => media.put('first')}
          style={[styles.corner, styles.top, styles.round]}
        />
      )}
      {isOwn && page === 'preview' && (
        <Pressable
          testID="challenge-replace"
          accessibilityRole="button"
          disabled={isBusy}
          onPress={() => open('source')}
          style={[styles.corner, step.isReplacedBelow ? styles.bottom : styles.top, styles.badge]}
        >
          <Glyph name="switchCamera" size={8.5} colour="#ffffff" />
          <Words colour="#ffffff">{t('Заменить')}</Words>
        </Pressable>
      )}
    </View>
  );
}

/**
 * Fills the frame and can be pressed all over. The accessibility label gives only the bold line,
 * not the smaller hint.
 */
function EmptyFrame({ disabled, onPress }: { disabled: boolean; onPress: () => void }) {
  const unit = useUnits();
  return (
    <Pressable
      testID="challenge-empty-frame"
      accessibilityRole="button"
      accessibilityLabel={t('Добавьте фото или видео')}
      disabled={disabled}
      onPress={onPress}
      style={[styles.empty, { gap: unit(3), padding: unit(10) }]}
    >
      <ChallengeSurface kind="row" />
      <Glyph name="camera" size={15.5} />
      <Words bold centred>
        {t('Добавьте фото или видео')}
      </Words>
      <Words size={7.6} centred>
        {t('Можно добавить фотографию или короткое видео в своём темпе.')}
      </Words>
    </Pressable>
  );
}

/** A step that was carried on, before a challenge begins with it in another group. */
export function TransferPage({ session }: SessionProps) {
  // The step and the name of its author are already in the draft; what this page settles is the
  // group.
  const { chat, destination } = session;
  const { media, form } = session.draft;
  const { step } = useChallengeLook();
  // Looked up anew on each render among the targets that can be reached from this chat. If the
  // chosen one isn't there, the heading falls back to a general name and the button is disabled.
  const target = destination.targetsFrom(chat).find(({ id }) => id === destination.targetId);
  const name = target?.name ?? t('Общий чат');
  return (
    <SessionPage
      session={session}
      scene="transfer"
      title={t('Новый черновик')}
      subtitle={name}
      actions={[
        {
          id: 'challenge-transfer-people',
          label: t('Выбрать участников'),
          primary: true,
          disabled: !target,
          // Runs only with a target found, as the button is disabled without one.
          onPress: () => settleInTarget(session),
        },
      ]}
    >
      {!step.isTargetInHeading && (
        <ChallengeRow
          id="challenge-transfer-target"
          title={name}
          subtitle={t('Перед публикацией выберите участников.')}
          leading={<Glyph name="people" />}
        />
      )}
      <View style={styles.medium}>
        <PhotoFrame>{media.first && <OwnMedium medium={media.first} />}</PhotoFrame>
        {form.source && (
          <View style={[styles.badge, styles.author]}>
            <Glyph name="people" size={8.5} colour="#ffffff" />
            <Words colour="#ffffff" numberOfLines={1} style={{ flexShrink: 1 }}>
              {`${t('Автор шага')} · ${form.source.authorName}`}
            </Words>
          </View>
        )}
      </View>
    </SessionPage>
  );
}

/**
 * `corner` needs `top` or `bottom` beside it to fix its height in the frame. `author` has to
 * follow `badge` in a style list: its minimum height of 32 then wins over the 44 that `badge`
 * keeps for touching, as the author's name is no button. Its maximum width of 85% makes a long
 * name shrink to one line inside the frame.
 */
const styles = StyleSheet.create({
  medium: { alignSelf: 'center', maxWidth: '100%' },
  // Inside of the frame.
  corner: { position: 'absolute', right: 18 },
  top: { top: 18 },
  bottom: { bottom: 18 },
  round: { borderRadius: 22, backgroundColor: '#00000080' },
  badge: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    minHeight: 44,
    paddingHorizontal: 14,
    borderRadius: 22,
    backgroundColor: '#000000a6',
  },
  author: { position: 'absolute', left: 18, bottom: 18, minHeight: 32, maxWidth: '85%' },
  row: { flexDirection: 'row', gap: 8 },
  empty: { flex: 1, alignItems: 'center', justifyContent: 'center' },
});
