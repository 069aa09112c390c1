import { type ReactNode, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { type Attachment, attachmentCaption } from '@/core/formats/attachment';
import { locale, t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { VideoView } from '@/platform/video-view';
import { useInsets } from '@/platform/window-frame';
import { openNativeMedia } from '@/screens/contact/files/open-file';
import { LocalPicture } from '@/screens/message/media/local-picture';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';

type MediaNavigation = {
  previous?: (() => void) | undefined;
  next?: (() => void) | undefined;
  /** The next one is being loaded. */
  busy: boolean;
  /** Why it can't be, translated. */
  error: string;
};

type NativeMediaViewerProps = {
  /** An address of `@/platform/files`. */
  uri: string;
  meta: Attachment;
  author?: string;
  time?: number;
  onClose: () => void;
  onDelete?: (() => void) | undefined;
  navigation?: MediaNavigation;
};

/** A photo or video over everything else. */
export function NativeMediaViewer({ uri, meta, author, time, onClose, onDelete, navigation }: NativeMediaViewerProps) {
  useLanguage();
  const insets = useInsets();
  const [failed, setFailed] = useState<string>();
  const [notice, setNotice] = useState('');
  const [isSharing, setSharing] = useState(false);
  const isVideo = meta.kind === 'video';
  const fail = () => setFailed(uri);
  const close = () => {
    if (!isSharing) onClose();
  };
  const share = async () => {
    setSharing(true);
    setNotice('');
    await openNativeMedia(uri, meta).catch(() => setNotice('Не удалось сохранить файл. Повторите попытку.'));
    setSharing(false);
  };
  const caption = attachmentCaption(meta);
  return (
    <SequencedModal
      animationType="fade"
      statusBarTranslucent
      navigationBarTranslucent
      edgeToEdgeBarStyle="light-content"
      onRequestClose={close}
    >
      <View style={[styles.page, { paddingTop: insets.top, paddingBottom: insets.bottom }]}>
        <View style={styles.bar}>
          <ViewerButton label={t('Закрыть просмотр')} icon="close" disabled={isSharing} onPress={close} />
          <View style={styles.title}>
            <SectionText numberOfLines={1} style={styles.author}>
              {author ?? meta.name}
            </SectionText>
            {time !== undefined && <SectionText style={styles.time}>{dateAndTime(time)}</SectionText>}
          </View>
          <ViewerButton label={t('Отправить')} icon="arrowUp" disabled={isSharing} onPress={() => void share()} />
        </View>
        <View style={styles.stage}>
          {failed === uri ? (
            <SectionText accessibilityRole="alert" style={styles.failure}>
              {t(
                isVideo
                  ? 'Не удалось воспроизвести файл. Сохраните его и откройте на устройстве.'
                  : 'Предпросмотр недоступен. Фото можно сохранить.',
              )}
            </SectionText>
          ) : isVideo ? (
            <VideoView key={uri} uri={uri} onFailure={fail} />
          ) : (
            <LocalPicture key={uri} uri={uri} label={meta.name} resizeMode="contain" onFailure={fail} />
          )}
        </View>
        {caption && (
          <ScrollView style={styles.caption}>
            <SectionText style={styles.words}>{caption}</SectionText>
          </ScrollView>
        )}
        {notice !== '' && (
          <TransientNotice accessibilityRole="alert" style={styles.failure}>
            {t(notice)}
          </TransientNotice>
        )}
        <ViewerFooter
          navigation={navigation}
          isSharing={isSharing}
          onDelete={
            onDelete &&
            (() => {
              onClose();
              onDelete();
            })
          }
        />
      </View>
    </SequencedModal>
  );
}

function ViewerFooter({
  navigation,
  isSharing,
  onDelete,
}: {
  navigation: MediaNavigation | undefined;
  isSharing: boolean;
  onDelete: (() => void) | undefined;
}): ReactNode {
  useLanguage();
  const { previous, next, busy = false, error = '' } = navigation ?? {};
  return (
    <View style={styles.bar}>
      {navigation && (
        <>
          <ViewerButton label={t('Назад')} icon="back" disabled={busy || !previous} onPress={previous} />
          <SectionText accessibilityLiveRegion="polite" style={[styles.title, styles.state]}>
            {busy ? t('Загрузка…') : error}
          </SectionText>
          <ViewerButton label={t('Далее')} icon="chevron" disabled={busy || !next} onPress={next} />
        </>
      )}
      {onDelete && <ViewerButton label={t('Удалить')} icon="trash" disabled={isSharing} onPress={onDelete} />}
    </View>
  );
}

type ViewerButtonProps = { label: string; icon: IconName; disabled?: boolean; onPress: (() => void) | undefined };

function ViewerButton({ label, icon, disabled = false, onPress }: ViewerButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      accessibilityState={{ disabled }}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, disabled && { opacity: 0.3 }]}
    >
      <Icon name={icon} size={24} color="#ffffff" />
    </Pressable>
  );
}

const dateAndTime = (time: number) =>
  new Date(time).toLocaleString(locale(), {
    day: '2-digit',
    month: '2-digit',
    year: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });

const styles = StyleSheet.create({
  page: { flex: 1, backgroundColor: '#000000' },
  bar: { flexDirection: 'row', alignItems: 'center', minHeight: uiSize(52), paddingHorizontal: uiSize(6) },
  title: { flex: 1 },
  author: { fontSize: uiSize(16), fontWeight: '600', color: '#ffffff' },
  time: { fontSize: uiSize(12), color: '#ffffffb3' },
  state: { fontSize: uiSize(13), textAlign: 'center', color: '#ffffff' },
  button: { width: uiSize(44), height: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  stage: { flex: 1, minHeight: 0, justifyContent: 'center' },
  failure: { padding: uiSize(16), fontSize: uiSize(14), textAlign: 'center', color: '#ffffff' },
  caption: { flexGrow: 0, maxHeight: uiSize(100), paddingHorizontal: uiSize(16) },
  words: { fontSize: uiSize(15), lineHeight: uiSize(21), color: '#ffffff' },
});
