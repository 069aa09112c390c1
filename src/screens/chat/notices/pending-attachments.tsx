/*
 * Draws a card for each attachment job of a scope that has to be seen, and nothing when there is
 * none. The state lives in the job module: it tells a listener of changes, and the list is then
 * read and filtered afresh. A card shows a preview, the caption or name, and either signs of
 * progress or, after a failure, the reason and the ways out. Its buttons act on the job through
 * the same module, whose next change draws the list again.
 */
import { useEffect, useReducer } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import {
  type AttachmentJob,
  pendingAttachmentJobs,
  removeAttachmentJob,
  retryAttachmentJob,
  watchAttachmentJobs,
} from '@/core/storage/media/attachment-jobs';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { colors } from '@/ui/theme/themed-styles';
import { StorySaveStatus } from './story-save-status';

/**
 * An object is used as the key of the chat, so the jobs are looked up by the scope that was given
 * when they were enqueued.
 */
type PendingAttachmentsProps = {
  /** The chat, or the hub of all chats. */
  scope: object;
  fontScale?: number;
  /** The failure about which the chat asks for all that waits in it. */
  asked?: string;
};

/** What was picked for a chat, or as a status, and is still being prepared. */
export function PendingAttachments({ scope, fontScale = 1, asked }: PendingAttachmentsProps) {
  // The count itself is never read. Raising it forces a new drawing, in which the jobs are fetched
  // again.
  const [, draw] = useReducer((count: number) => count + 1, 0);
  // What the watch function returns is handed to React as the cleanup, so the listener goes when
  // the list is unmounted.
  useEffect(() => watchAttachmentJobs(draw), []);
  // The unfiltered list is kept because albums are counted in it. Of an album of 3, all 3 waiting
  // gives 3 < 3, so their cards show; once one has left, 2 < 3 hides the other two. A failed job
  // is shown in either case, as its buttons are needed.
  const all = pendingAttachmentJobs(scope);
  // From its first photo on, an album in the chat keeps the others' places.
  const hasPlace = ({ album, error }: AttachmentJob) =>
    album !== undefined && !error && all.filter(job => job.album?.id === album.id).length < album.count;
  // A job that reported 'saved' is hidden even while it is still in the list, unless it carries an
  // error.
  const isSaved = ({ progress, error }: AttachmentJob) => progress?.phase === 'saved' && !error;
  const jobs = all.filter(job => !hasPlace(job) && !isSaved(job));
  // This return has to stay below the hooks, which must run in the same order on every drawing.
  if (!jobs.length) return null;
  return (
    <View style={styles.list}>
      {jobs.map(job => (
        <PendingCard key={job.id} job={job} fontScale={fontScale} isAsked={job.error === asked} />
      ))}
    </View>
  );
}

/**
 * isAsked is also true when neither the job nor the chat has an error, as both are undefined then.
 * That does no harm, because the card looks at it only inside its error branch, where it leaves
 * just the remove button.
 */
type PendingCardProps = { job: AttachmentJob; fontScale: number; isAsked: boolean };

function PendingCard({ job, fontScale, isAsked }: PendingCardProps) {
  // While this is true the spinner stands still, but the card stays in place.
  const isCovered = useMediaViewerVisible();
  const { kind, url, name, caption, error } = job;
  const text = { fontSize: uiSize(12 * fontScale) };
  const retry = () => retryAttachmentJob(job);
  return (
    <View style={[styles.card, { backgroundColor: colors.surface }]}>
      <View style={[styles.preview, { backgroundColor: colors.blueLight }]}>
        {kind === 'image' ? (
          <LocalPicture uri={url} resizeMode="contain" />
        ) : (
          <Icon name={kind === 'video' ? 'video' : 'file'} size={32} color={colors.blue} />
        )}
        {!error && (
          <ActivityIndicator
            accessibilityLabel={t('Подготовка вложения')}
            animating={!isCovered}
            color={colors.blue}
            style={StyleSheet.absoluteFill}
          />
        )}
      </View>
      {job.story && !error && <StorySaveStatus progress={job.progress} fontScale={fontScale} />}
      <SectionText numberOfLines={3} style={[text, { color: colors.ink }]}>
        {caption || name}
      </SectionText>
      {error && (
        <>
          {!isAsked && (
            <SectionText accessibilityRole="alert" style={[text, { color: colors.red }]}>
              {t(error)}
            </SectionText>
          )}
          <View style={styles.choices}>
            {!isAsked && <Choice label={t('Повторить')} fontScale={fontScale} onPress={retry} />}
            <Choice label={t('Удалить')} fontScale={fontScale} onPress={() => removeAttachmentJob(job)} />
          </View>
          {!isAsked && job.useOriginal && (
            <Choice
              label={t(kind === 'video' ? 'Отправить видео без сжатия' : 'Отправить фото без сжатия')}
              fontScale={fontScale}
              onPress={() => {
                // biome-ignore lint/correctness/useHookAtTopLevel: what the user chose, no hook
                job.useOriginal?.();
                // The choice has to be made before the retry: the work that starts anew then finds
                // that the original is wanted.
                retry();
              }}
            />
          )}
        </>
      )}
    </View>
  );
}

/**
 * The label arrives translated; the button shows it as it is.
 */
type ChoiceProps = { label: string; fontScale: number; onPress: () => void };

function Choice({ label, fontScale, onPress }: ChoiceProps) {
  return (
    <Pressable
      accessibilityRole="button"
      onPress={onPress}
      style={[styles.choice, { backgroundColor: colors.blueLight }]}
    >
      <SectionText style={[styles.label, { fontSize: uiSize(13 * fontScale), color: colors.blue }]}>
        {label}
      </SectionText>
    </Pressable>
  );
}

/**
 * The choices wrap and grow, so that long labels or large type move a button to a row of its own
 * instead of squeezing it.
 */
const styles = StyleSheet.create({
  list: { gap: uiSize(12), padding: uiSize(12), paddingTop: uiSize(8) },
  card: {
    alignSelf: 'flex-end',
    width: uiSize(220),
    maxWidth: '85%',
    gap: uiSize(6),
    padding: uiSize(8),
    borderRadius: uiSize(14),
  },
  preview: {
    height: uiSize(100),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(10),
    overflow: 'hidden',
  },
  choices: { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(6) },
  choice: {
    flexGrow: 1,
    minHeight: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(8),
    borderRadius: uiSize(10),
  },
  label: { fontWeight: '600', textAlign: 'center' },
});
