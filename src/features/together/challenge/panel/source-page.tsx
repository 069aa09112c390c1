/*
 * Asks where the photo or video for a step should come from. Each choice is a row that starts
 * `pickStep` with its source, so the page has no main action. Above the rows it may show a picture
 * for orientation, if the look leaves room for one. The same page serves a first step and an
 * answer, and `taskOf` supplies the matching task as its subtitle.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { IconName } from '@/ui/kit/icons/icon';
import { useChallengeLook, usePlace, useUnits } from '../look/challenge-look';
import { Glyph } from '../look/glyph';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow } from '../look/row';
import { ChallengeSurface } from '../look/surface';
import type { MediumSource } from '../media/medium';
import { OwnMedium } from '../media/own-medium';
import { StepStill } from '../media/step-medium';
import { pickStep, useTakenStep } from '../session/own-step';
import { SessionPage, type SessionProps } from './session-page';
import { taskOf } from './step-pages';
import { useChallengeUpdates } from './updates';

/**
 * Titles are Russian keys for `t`, translated when drawn. `source` is passed on to `pickStep` and
 * also ends the row's id.
 */
const sources: readonly { source: MediumSource; title: string; icon: IconName }[] = [
  { source: 'photo', title: 'Снять фото', icon: 'camera' },
  { source: 'video', title: 'Записать видео', icon: 'video' },
  { source: 'gallery', title: 'Из галереи', icon: 'photo' },
];

/** From where the photo or video of a step comes. */
export function SourcePage({ session }: SessionProps) {
  useChallengeUpdates(session);
  useTakenStep(session);
  return (
    <SessionPage session={session} scene="source" title={t('Добавить свой шаг')} subtitle={taskOf(session)}>
      <Above session={session} />
      <Sheet session={session} />
    </SessionPage>
  );
}

/** What there is already: the photo that is replaced, the example, or what the last one did. */
function Above({ session: { chat, draft, thread } }: SessionProps) {
  const { photo } = usePlace();
  const { media } = draft;
  // The example of the challenge goes before the latest contribution. Without a thread, or with no
  // contributions yet, this is `undefined`.
  const step = thread?.example ?? thread?.contributions.at(-1);
  // Past this check there is an own medium or a step, and the `!` below relies on that.
  if (!photo || !(media.first || step)) return null;
  return (
    <PhotoFrame>
      {media.first ? <OwnMedium medium={media.first} isStill /> : <StepStill chat={chat} entry={step!.entry} />}
    </PhotoFrame>
  );
}

function Sheet({ session }: SessionProps) {
  const { line, sources: dress } = useChallengeLook();
  const { side } = usePlace();
  const unit = useUnits();
  // Cancels the page's margin on both sides so that the sheet reaches the edges: a `side` of 8
  // gives -unit(8) left and right. When the look isn't wide this is `false`, which a style list
  // skips.
  const wide = dress.isWide && { marginHorizontal: -unit(side) };
  return (
    <View testID="challenge-source-menu" style={[{ gap: unit(4), padding: unit(8) }, wide]}>
      <ChallengeSurface kind={dress.sheet} />
      <View style={[styles.handle, { backgroundColor: line }]} />
      {sources.map(({ source, title, icon }) => (
        <ChallengeRow
          key={source}
          id={`challenge-${source}`}
          title={t(title)}
          leading={<Glyph name={icon} />}
          isCompact={dress.isCompact}
          disabled={session.work.isBusy}
          onPress={() => void pickStep(session, source)}
        />
      ))}
    </View>
  );
}

/**
 * The handle is a plain bar; no gesture is attached to it.
 */
const styles = StyleSheet.create({ handle: { alignSelf: 'center', width: 40, height: 4, borderRadius: 2 } });
