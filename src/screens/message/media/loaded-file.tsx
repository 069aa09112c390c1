import { useReducer, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { fileSize } from '@/core/formats/attachment';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { useInnerPress, useMediaOpener } from '@/screens/media/playback/inner-press';
import { isGoneForGood, useNativeMediaResource } from '@/screens/media/resource/media-resource';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';
import { openNativeMedia } from '@/screens/media/resource/open-file';
import { PlainView } from '@/ui/kit/light/plain-view';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { chooseWebLink } from '../links/open-web-link';
import { useWebShortcut } from '../links/use-web-shortcut';
import { FileCard } from './file-card';

type LoadedFileProps = { message: AnyMessage; source: ChatMediaSource | undefined; peerKey: string | undefined };

/** A file that is on this device; another app opens it, and a web shortcut its address. */
export function LoadedFile({ message, source, peerKey }: LoadedFileProps) {
  const attachment = message.attachment!;
  const [attempt, reload] = useReducer((count: number) => count + 1, 0);
  const { resource, error } = useNativeMediaResource(source, message, peerKey, attempt);
  const link = useWebShortcut(resource?.url, attachment);
  const [isOpening, setOpening] = useState(false);
  const [openError, setOpenError] = useState('');

  const hand = async (uri: string) => {
    setOpening(true);
    setOpenError('');
    await openNativeMedia(uri, attachment).catch(reason => setOpenError(failureText(reason)));
    setOpening(false);
  };
  const canOpen = resource && !link.isReading && !isOpening;
  const open = canOpen ? () => (link.url ? chooseWebLink(link.url) : void hand(resource.url)) : undefined;
  useMediaOpener(open);
  const press = useInnerPress(open);
  const retry = useInnerPress(error ? reload : open);
  const isGone = isGoneForGood(error);
  const failure = isGone ? '' : (error ?? openError);
  return (
    <PlainView>
      <FileCard
        {...press}
        accessibilityLabel={t(link.url ? 'Открыть ссылку' : 'Открыть файл')}
        icon={link.url ? 'link' : 'file'}
        title={link.url ?? attachment.name}
        note={isGone ? t(error!) : fileSize(attachment.bytes)}
        action={link.url && t('Открыть ссылку')}
      />
      {failure !== '' && (
        <View style={styles.failure}>
          <TransientNotice accessibilityRole="alert" style={[styles.text, { color: colors.red }]}>
            {t(failure)}
          </TransientNotice>
          <Pressable {...retry} accessibilityRole="button" style={styles.retry}>
            <SectionText style={[styles.text, { color: colors.blue }]}>{t('Повторить загрузку')}</SectionText>
          </Pressable>
        </View>
      )}
    </PlainView>
  );
}

const styles = StyleSheet.create({
  failure: { width: chatUiSize(224), maxWidth: '100%', paddingHorizontal: chatUiSize(10) },
  retry: { minHeight: chatUiSize(44), justifyContent: 'center' },
  text: { fontSize: chatUiSize(13) },
});
