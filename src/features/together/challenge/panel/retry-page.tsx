/*
 * Takes over when sending a step was interrupted, and offers to go on. It shows what is left of
 * the step: the medium still at hand or, failing that, the picture of the message that has already
 * started the challenge. Depending on what is there, the main button either sends again or leaves
 * the page. The card with the step always leaves it.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { Glyph } from '../look/glyph';
import { ChallengeNotice } from '../look/notice';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeSurface } from '../look/surface';
import { Words } from '../look/words';
import { OwnMedium } from '../media/own-medium';
import { StepStill } from '../media/step-medium';
import { sendStep } from '../session/own-step';
import { SessionPage, type SessionProps } from './session-page';

/** Not all messages have gone out. */
export function RetryPage({ session }: SessionProps) {
  const { isLocked, leave } = session;
  const { media, isExampleDue } = session.draft;
  const { notices } = useChallengeLook();
  const title = t('Отправка прервана');
  // A locked draft can go on without its medium, one that isn't locked can't. An example that is
  // still due stops both.
  const canGoOn = (!!media.first || isLocked) && !isExampleDue;
  return (
    <SessionPage
      session={session}
      scene="retry"
      title={title}
      actions={[
        {
          id: 'challenge-resume-send',
          label: t('Продолжить отправку'),
          primary: true,
          // The button stays enabled when sending can't go on, and leads away with 'retry'
          // instead, the same way as the card below. `void` marks that nobody waits for the
          // promise here.
          onPress: () => (canGoOn ? void sendStep(session) : leave('retry')),
        },
      ]}
    >
      {(notices.retry.picture || notices.retry.title > 0) && (
        <ChallengeNotice
          kind="retry"
          title={title}
          caption={t('Не удалось подготовить медиа. Черновик остаётся здесь.')}
        />
      )}
      <SavedStep session={session} />
    </SessionPage>
  );
}

function SavedStep({ session }: SessionProps) {
  const { chat, isCreating, isLocked, leave } = session;
  const { media, saved } = session.draft;
  const { step, accent, primaryInk } = useChallengeLook();
  const unit = useUnits();
  // Picks the words on the card together with `isSaved`. A new challenge with its medium, or
  // anything locked, is called saved; an unlocked answer with a medium is only called chosen;
  // without either, the card asks for the same file again.
  const hasStep = !!media.first || isLocked;
  // An answer is kept nowhere but on this page.
  const isSaved = hasStep && (isCreating || isLocked);
  // The frame prefers the own medium, then the still of the started challenge, and stays empty if
  // there is neither. The check mark is for a saved step only, and a look can do without it.
  return (
    <Pressable
      testID="challenge-saved-step"
      accessibilityRole="button"
      onPress={() => leave('retry')}
      style={[styles.card, { minHeight: unit(step.savedHeight), gap: unit(6), padding: unit(7) }]}
    >
      <ChallengeSurface kind="retry" />
      <PhotoFrame>
        {media.first ? (
          <OwnMedium medium={media.first} isStill />
        ) : (
          saved.started && <StepStill chat={chat} entry={saved.started.root.entry} />
        )}
      </PhotoFrame>
      <Words bold style={styles.words}>
        {t(isSaved ? 'Первый шаг сохранён' : hasStep ? 'Выбранный шаг' : 'Выберите снова тот же файл первого шага')}
      </Words>
      {isSaved && !step.isUnmarked && (
        <View style={[styles.badge, { backgroundColor: accent }]}>
          <Glyph name="check" size={8.5} colour={primaryInk} />
        </View>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  card: { flexDirection: 'row', alignItems: 'center' },
  words: { flex: 1, minWidth: 0 },
  badge: { width: 28, height: 28, borderRadius: 14, alignItems: 'center', justifyContent: 'center' },
});
