import { useEffect, useReducer } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import {
  type AttachmentJob,
  pendingAttachmentJobs,
  removeAttachmentJob,
  retryAttachmentJob,
  watchAttachmentJobs,
} from '@/core/storage/media/attachment-jobs';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { Icon } from '@/ui/kit/icons/icon';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { colors } from '@/ui/theme/themed-styles';

/** What was picked for a chat and is still being prepared, below its newest message. */
export function PendingAttachments({ scope }: { scope: object }) {
  const [, draw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => watchAttachmentJobs(draw), []);
  const all = pendingAttachmentJobs(scope);
  // From its first photo on, an album in the chat keeps the others' places.
  const hasPlace = ({ album, error }: AttachmentJob) =>
    album !== undefined && !error && all.filter(job => job.album?.id === album.id).length < album.count;
  const jobs = all.filter(job => !hasPlace(job));
  if (!jobs.length) return null;
  return (
    <View style={styles.list}>
      {jobs.map(job => (
        <PendingCard key={job.id} job={job} />
      ))}
    </View>
  );
}

function PendingCard({ job }: { job: AttachmentJob }) {
  useLanguage();
  const isCovered = useMediaViewerVisible();
  const { kind, url, name, caption, error } = job;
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
      <SectionText style={[styles.text, { color: colors.ink }]}>{caption || name}</SectionText>
      {error && (
        <>
          <TransientNotice accessibilityRole="alert" style={[styles.text, { color: colors.red }]}>
            {t(error)}
          </TransientNotice>
          <View style={styles.choices}>
            <Choice label={t('Повторить')} onPress={retry} />
            <Choice label={t('Удалить')} onPress={() => removeAttachmentJob(job)} />
          </View>
          {job.useOriginal && (
            <Choice
              label={t(kind === 'video' ? 'Отправить видео без сжатия' : 'Отправить фото без сжатия')}
              onPress={() => {
                // biome-ignore lint/correctness/useHookAtTopLevel: what the user chose, no hook
                job.useOriginal?.();
                retry();
              }}
            />
          )}
        </>
      )}
    </View>
  );
}

function Choice({ label, onPress }: { label: string; onPress: () => void }) {
  return (
    <Pressable
      accessibilityRole="button"
      onPress={onPress}
      style={[styles.choice, { backgroundColor: colors.blueLight }]}
    >
      <SectionText style={[styles.label, { color: colors.blue }]}>{label}</SectionText>
    </Pressable>
  );
}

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
  text: { fontSize: uiSize(12) },
  choices: { flexDirection: 'row', gap: uiSize(6) },
  choice: {
    flexGrow: 1,
    minHeight: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(10),
    borderRadius: uiSize(10),
  },
  label: { fontSize: uiSize(13), fontWeight: '600', textAlign: 'center' },
});
