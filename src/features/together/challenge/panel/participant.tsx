/*
 * Draws one person's row in the list of a running challenge and decides what a press on it does.
 * The row is in one of four states: step done, own turn, no longer taking part, or waiting. A done
 * row plays its step, the row of an own turn begins the answer, and the others have nothing to
 * press for. The look decides how loudly an own turn is shown.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { canContributeChallenge } from '@/model/activities/challenge/turns';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { Face } from '../look/face';
import { Glyph } from '../look/glyph';
import { PhotoFrame } from '../look/photo-frame';
import { RailRow } from '../look/rail';
import { ChallengeSurface } from '../look/surface';
import { Words } from '../look/words';
import { StepStill } from '../media/step-medium';
import { beginAnswer } from '../session/own-step';
import { playFrom } from './play';
import type { ThreadProps } from './session-page';

type ParticipantProps = ThreadProps & {
  person: string;
  /** Of their step. */
  place: number | undefined;
  /** The own row asks for the step, as the look does that. */
  asksInRow: boolean;
};

/** Somebody's place in a challenge, with their step. */
export function Participant({ session, thread, person, place, asksInRow }: ParticipantProps) {
  const { chat, own, nameOf, photoOf, work } = session;
  const { relay } = useChallengeLook();
  const name = nameOf(person);
  // Compared with `undefined` because 0 is a valid place, that of the first step.
  const isDone = place !== undefined;
  const isGone = !thread.present.includes(person);
  const isOwnTurn = !isDone && person === own && canContributeChallenge(thread, own);
  // When the page asks for the step elsewhere, the row of an own turn can still be pressed, but it
  // keeps its plain name, state and id.
  const asks = isOwnTurn && asksInRow;
  const turn = asks ? relay.turn : undefined;
  // The order of the cases matters: somebody who has left after adding a step still shows the
  // step's number, and only those without one are shown as gone. Place 0 reads as step 1.
  const state = isDone
    ? `${t('Шаг')} ${place + 1}`
    : isOwnTurn
      ? t('Ваш ход')
      : isGone
        ? t('Больше не участвует')
        : t('Ожидает');
  // `turn` moves the request around: 'below' replaces title and subtitle and puts the pill under
  // them, 'beside' puts it at the end of the row, and 'badge' swaps the two texts. `place` has to
  // come from the same thread, as it is used to look up the contribution.
  return (
    <RailRow
      id={asks ? 'challenge-take' : `challenge-queue-person-${person}`}
      title={turn === 'below' ? t('Ваш ход') : name}
      subtitle={
        turn === 'below' ? t('Добавьте фото или видео своего шага.') : turn === 'badge' ? t('Добавить шаг') : state
      }
      leading={<Face name={name} photo={photoOf(person)} size={relay.face} />}
      trailing={
        isDone ? (
          <PhotoFrame size={relay.still}>
            <StepStill chat={chat} entry={thread.contributions[place]!.entry} />
          </PhotoFrame>
        ) : turn === 'beside' ? (
          <Pill text={t('Добавить шаг')} />
        ) : turn === 'badge' ? (
          <Pill text={t('Ваш ход')} />
        ) : (
          <Glyph name={isOwnTurn ? 'chevron' : 'clock'} />
        )
      }
      isWaiting={!isDone && !isOwnTurn}
      isSelected={isOwnTurn}
      disabled={work.isBusy}
      onPress={isDone ? () => playFrom(session, place, false) : isOwnTurn ? () => beginAnswer(session) : undefined}
    >
      {turn === 'below' && (
        <View style={styles.below}>
          <Pill text={t('Добавить шаг')} />
        </View>
      )}
    </RailRow>
  );
}

/** Looks like a button: the whole row is one. */
function Pill({ text }: { text: string }) {
  // The pill handles no press of its own, so a touch on it counts for the row around it.
  const { primaryInk } = useChallengeLook();
  const unit = useUnits();
  return (
    <View style={{ paddingHorizontal: unit(7), paddingVertical: unit(3) }}>
      <ChallengeSurface kind="primary" />
      <Words size={8} colour={primaryInk} style={{ fontWeight: '600' }}>
        {text}
      </Words>
    </View>
  );
}

/**
 * In a row the pill is only as wide as its text; in a column it would be stretched.
 */
const styles = StyleSheet.create({ below: { flexDirection: 'row' } });
