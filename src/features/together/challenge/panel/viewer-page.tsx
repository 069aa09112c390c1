import { ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { clockTime } from '@/screens/message/bubble/meta-line';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { AvatarPicture } from '@/ui/kit/people/avatar-picture';
import { useActivityHeading } from '../../frame/activity-host';
import { useUnits } from '../look/challenge-look';
import { Words } from '../look/words';
import { StepPlayer } from '../media/step-medium';
import { answeredLine, stepLine } from './counts';
import type { ThreadProps } from './session-page';

const WHITE = '#ffffff';

/** One step after the other, as large as the screen lets them be; or the example alone. */
export function ViewerPage({ session, thread }: ThreadProps) {
  useLanguage();
  useActivityHeading('viewer');
  const unit = useUnits();
  const { page, chat, playback, nameOf, photoOf, back } = session;
  const { clip, selected, isPlaying } = playback;
  const example = page === 'example' ? thread.example : undefined;
  const step = example ?? selected;
  if (!step) return null;
  const { packet, entry } = step;
  const author = nameOf(stepAuthor(step));
  const count = thread.contributions.length;
  const text = example ? thread.root.packet.description : packet.comment;
  return (
    <View testID="challenge-screen-viewer" style={styles.page}>
      <View style={styles.bar}>
        <View style={styles.words}>
          <Words accessibilityRole="header" size={9} bold colour={WHITE}>
            {example ? t('Пример · необязательно') : stepLine(clip, count)}
          </Words>
          <Words size={7.6} colour={WHITE}>
            {answeredLine(thread)}
          </Words>
        </View>
        <IconButton testID="challenge-close-player" icon="close" color={WHITE} label={t('Закрыть')} onPress={back} />
      </View>
      <StepPlayer
        key={stepKey(step)}
        chat={chat}
        entry={entry}
        isPlaying={isPlaying}
        onShown={playback.photoShown}
        onEnded={playback.ended}
        onStopped={() => playback.setPlaying(false)}
      />
      <View style={[styles.bar, { gap: unit(4) }]}>
        <AvatarPicture name={author} photo={photoOf(stepAuthor(step))} size={unit(18)} />
        <View style={styles.words}>
          <Words bold colour={WHITE}>
            {author}
          </Words>
          <Words size={7.6} colour={WHITE}>
            {clockTime(entry.message.time)}
          </Words>
        </View>
        {!example && (
          <>
            <IconButton
              testID="challenge-previous"
              icon="back"
              color={WHITE}
              label={t('Предыдущий участник')}
              disabled={clip === 0}
              onPress={() => playback.show(clip - 1)}
              style={clip === 0 && styles.faded}
            />
            {entry.message.attachment?.kind !== 'video' && (
              <IconButton
                testID="challenge-play"
                icon={isPlaying ? 'pause' : 'play'}
                color={WHITE}
                label={t(isPlaying ? 'Пауза' : 'Смотреть цепочку')}
                onPress={() => playback.setPlaying(!isPlaying)}
              />
            )}
            <IconButton
              testID="challenge-next"
              icon="chevron"
              color={WHITE}
              label={t('Следующий участник')}
              disabled={clip === count - 1}
              onPress={() => playback.show(clip + 1)}
              style={clip === count - 1 && styles.faded}
            />
          </>
        )}
      </View>
      <ScrollView style={styles.text} contentContainerStyle={{ padding: unit(6), gap: unit(3) }}>
        {!!text && <Words colour={WHITE}>{text}</Words>}
        {packet.kind === 'start' && packet.source && (
          <Words colour={WHITE}>{`${t('Автор шага')} · ${packet.source.authorName}`}</Words>
        )}
      </ScrollView>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  bar: { flexDirection: 'row', alignItems: 'center', paddingHorizontal: 12, minHeight: 52 },
  words: { flex: 1, minWidth: 0 },
  text: { flexGrow: 0, maxHeight: '24%' },
  faded: { opacity: 0.3 },
});
