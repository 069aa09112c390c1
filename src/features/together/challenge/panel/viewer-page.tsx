/*
 * Shows one step of a challenge at a time, or the thread's example by itself. The session's
 * `playback` holds which step is selected and whether it plays; the bar, the band and the controls
 * all read it, so they agree without passing state among themselves. The band tells playback when
 * its medium is shown, has ended or was stopped. `player` from the look sets the arrangement: the
 * author in the bar or below the picture, with or without a film strip.
 */
import { useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ChallengeItem } from '@/model/activities/challenge/threads';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { clockTime } from '@/screens/message/bubble/meta-line';
import { Icon } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { useActivityHeading } from '../../frame/activity-host';
import { useActivityLayout } from '../../frame/activity-layout';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { Face } from '../look/face';
import { ChallengeSurface } from '../look/surface';
import { Words } from '../look/words';
import { StepAhead, StepPlayer } from '../media/step-medium';
import { answeredLine, stepLine } from './counts';
import type { SessionProps, ThreadProps } from './session-page';

const WHITE = '#ffffff';
/** Below the picture of a video. */
const CONTROLS = 40;

/** One step after the other; or the example alone. */
export function ViewerPage({ session, thread }: ThreadProps) {
  useActivityHeading('viewer');
  const { player } = useChallengeLook();
  const unit = useUnits();
  const { page, nameOf, photoOf, playback } = session;
  // The example is taken from the thread and not from playback, so it gets no controls and no step
  // ahead, and its text is the root's description instead of a comment.
  const isExample = page === 'example';
  const step = isExample ? thread.example : playback.selected;
  // Playback may have no step selected, and a thread no example. The hooks stand above this return
  // because React needs them in the same order on every render.
  if (!step) return null;
  const { packet, entry } = step;
  const author = nameOf(stepAuthor(step));
  const text = isExample ? thread.root.packet.description : packet.comment;
  const about = isExample ? t('Пример · необязательно') : `${t('Шаг')} ${playback.clip + 1}`;
  return (
    <ScrollView
      testID="challenge-screen-viewer"
      style={{ backgroundColor: player.ground }}
      contentContainerStyle={styles.whole}
    >
      <Bar session={session} thread={thread} />
      <Band session={session} step={step} next={isExample ? undefined : thread.contributions[playback.clip + 1]} />
      <View style={{ padding: unit(6), gap: unit(5) }}>
        {!player.isAuthorInBar && (
          <View style={[styles.row, { gap: unit(5) }]}>
            <Face name={author} photo={photoOf(stepAuthor(step))} size={17} />
            <View style={styles.words}>
              <Words bold>{author}</Words>
              <Words size={7.6}>{`${about} · ${clockTime(entry.message.time)}`}</Words>
            </View>
          </View>
        )}
        {!player.isAuthorInBar && !isExample && <Controls session={session} count={thread.contributions.length} />}
        {!!text && <Comment>{text}</Comment>}
        {packet.kind === 'start' && packet.source && (
          <Words>{`${t('Автор шага')} · ${packet.source.authorName}`}</Words>
        )}
        {player.isAuthorInBar && !isExample && <Controls session={session} count={thread.contributions.length} />}
      </View>
    </ScrollView>
  );
}

function Bar({ session, thread }: ThreadProps) {
  const { player } = useChallengeLook();
  // The bar's height is the stretch from `refBodyStart` to the look's `barEnd`, passed through
  // `px`, but at least 46: a result of 30 still gives 46.
  const { refBodyStart, px } = useActivityLayout();
  const unit = useUnits();
  const { page, playback, nameOf, photoOf, back } = session;
  const { clip, selected } = playback;
  const isExample = page === 'example';
  const step = stepLine(clip, thread.contributions.length);
  // Set only if a step is selected, the look wants the author in the bar and it isn't the example.
  // Otherwise the heading is the example's label or the step line, and the line below it is the
  // answered line alone.
  const author = selected && player.isAuthorInBar && !isExample ? stepAuthor(selected) : undefined;
  const close = (
    <IconButton testID="challenge-close-player" icon="close" color={WHITE} label={t('Закрыть')} onPress={back} />
  );
  return (
    <View
      style={[
        styles.row,
        styles.bar,
        {
          gap: unit(4),
          minHeight: Math.max(46, px(player.barEnd - refBodyStart)),
          paddingHorizontal: unit(5),
          backgroundColor: player.bar,
        },
      ]}
    >
      {!player.isAuthorInBar && close}
      {author && <Face name={nameOf(author)} photo={photoOf(author)} size={18} />}
      <View style={styles.words}>
        <Words accessibilityRole="header" size={9} bold centred={!player.isAuthorInBar} colour={WHITE}>
          {isExample ? t('Пример · необязательно') : author ? nameOf(author) : step}
        </Words>
        <Words size={7.6} centred={!player.isAuthorInBar} colour={WHITE}>
          {author ? `${step} · ${answeredLine(thread)}` : answeredLine(thread)}
        </Words>
      </View>
      {player.isAuthorInBar ? close : <View style={styles.spacer} />}
    </View>
  );
}

/**
 * `next` is undefined for the example and after the last contribution; then nothing is fetched
 * ahead.
 */
type BandProps = SessionProps & { step: ChallengeItem; next: ChallengeItem | undefined };

/** The photo or video, with the strip of its film. */
function Band({ session, step, next }: BandProps) {
  const { page, chat, playback } = session;
  const { player } = useChallengeLook();
  const { width } = useActivityLayout();
  const unit = useUnits();
  const isVideo = step.entry.message.attachment?.kind === 'video';
  const { isPlaying, setPlaying, clip } = playback;
  // Comparing keys means a change of step needs no reset: if `seen` holds the key of the first
  // step and the second is now selected, they differ until the player reports the second as shown,
  // and only then is the third fetched.
  const key = stepKey(step);
  /** The step that can be seen: the next one is fetched only then, and never delays it. */
  const [seen, setSeen] = useState<string>();
  // `player.height` is a share of the width: at a width of 400 and a share of 0.75 a photo gets
  // 300, and a video 340 with the room for its controls.
  return (
    <View style={[styles.band, { height: width * player.height + (isVideo ? CONTROLS : 0) }]}>
      {player.hasStrip && (
        <View style={[styles.strip, { width: unit(15), paddingVertical: unit(4) }]}>
          <Words colour={WHITE}>{page === 'example' ? '' : clip + 1}</Words>
          <Words aria-hidden colour={WHITE}>
            ◂
          </Words>
        </View>
      )}
      <View style={[styles.words, player.hasStrip && { marginRight: unit(8.7) }]}>
        <StepPlayer
          chat={chat}
          entry={step.entry}
          isPlaying={isPlaying}
          onShown={() => {
            setSeen(key);
            // Only a photo is reported to playback as shown; a video isn't, whose end comes
            // through `onEnded`.
            if (!isVideo) playback.photoShown();
          }}
          onEnded={playback.ended}
          onStopped={() => setPlaying(false)}
        />
      </View>
      {next && seen === key && <StepAhead chat={chat} entry={next.entry} />}
      {!isPlaying && !isVideo && page !== 'example' && (
        <Pressable
          testID="challenge-player-start"
          accessibilityRole="button"
          accessibilityLabel={t('Смотреть цепочку')}
          onPress={() => setPlaying(true)}
          style={styles.start}
        >
          <Icon name="play" size={28} color={WHITE} />
        </Pressable>
      )}
    </View>
  );
}

function Comment({ children }: { children: string }) {
  const { player, paperInk } = useChallengeLook();
  const unit = useUnits();
  // With the author below the picture the comment is plain text on the page; otherwise it lies on
  // a paper surface and takes the ink that belongs to it.
  if (!player.isAuthorInBar) return <Words>{children}</Words>;
  return (
    <View style={{ padding: unit(7) }}>
      <ChallengeSurface kind="paper" />
      <Words colour={paperInk}>{children}</Words>
    </View>
  );
}

function Controls({ session: { playback }, count }: SessionProps & { count: number }) {
  const { ink } = useChallengeLook();
  // The buttons at the ends are disabled to keep `show` within the chain: with a count of 3 `clip`
  // runs from 0 to 2, so back is off at 0 and next at 2. For a video the play button is left out,
  // as is the large one over the picture.
  const { clip, selected, isPlaying, setPlaying, show } = playback;
  return (
    <View style={[styles.row, styles.controls]}>
      <IconButton
        testID="challenge-previous"
        icon="back"
        color={ink}
        label={t('Предыдущий участник')}
        disabled={clip === 0}
        onPress={() => show(clip - 1)}
        style={clip === 0 && styles.faded}
      />
      {selected?.entry.message.attachment?.kind !== 'video' && (
        <IconButton
          testID="challenge-play"
          icon={isPlaying ? 'pause' : 'play'}
          color={ink}
          label={t(isPlaying ? 'Пауза' : 'Смотреть цепочку')}
          onPress={() => setPlaying(!isPlaying)}
        />
      )}
      <IconButton
        testID="challenge-next"
        icon="chevron"
        color={ink}
        label={t('Следующий участник')}
        disabled={clip === count - 1}
        onPress={() => show(clip + 1)}
        style={clip === count - 1 && styles.faded}
      />
    </View>
  );
}

/**
 * `start` is centred on its point by a margin of minus half its size: it is 60 wide and high, so
 * -30. Its middle thus lies at half the band's width and 44% of its height.
 */
const styles = StyleSheet.create({
  whole: { flexGrow: 1 },
  row: { flexDirection: 'row', alignItems: 'center' },
  bar: { paddingVertical: 4 },
  words: { flex: 1, minWidth: 0 },
  spacer: { width: 44 },
  band: { flexDirection: 'row', backgroundColor: '#161515' },
  strip: { alignItems: 'center', justifyContent: 'space-between' },
  start: {
    position: 'absolute',
    left: '50%',
    top: '44%',
    width: 60,
    height: 60,
    margin: -30,
    borderRadius: 30,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: '#00000080',
  },
  controls: { justifyContent: 'center', gap: 24 },
  faded: { opacity: 0.3 },
});
