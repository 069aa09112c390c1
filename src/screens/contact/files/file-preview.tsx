/*
 * Loads one file of a chat and picks the way to present it. The message yields a local `uri`; with
 * that, a photo or video replaces the whole panel by the viewer, a voice message gets a player,
 * and a document is opened at once through an effect. Opening and saving share one task and one
 * error text, while a failed load has its own error and a button that tries again.
 */
import { useEffect, useReducer, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { Attachment } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { appState } from '@/platform/app-state';
import { VoiceMessagePlayer } from '@/screens/media/playback/voice-message';
import { saveCopy } from '@/screens/media/resource/external-copy';
import { useNativeMediaResource } from '@/screens/media/resource/media-resource';
import { type ChatMediaSource, useMediaSource } from '@/screens/media/resource/media-source';
import { openNativeMedia } from '@/screens/media/resource/open-file';
import { NativeMediaViewer } from '@/screens/media/viewer/media-viewer';
import { chooseWebLink } from '@/screens/message/links/open-web-link';
import { useWebShortcut } from '@/screens/message/links/use-web-shortcut';
import { streamedVideoState } from '@/screens/message/media/streamed-video';
import { Button } from '@/ui/kit/controls/button';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { type ChatFileEntry, chatFileDate, chatFileTimeLabel, isVisualFile } from './chat-files';

/**
 * Kept untranslated like the other failure texts; `t` is applied where the notice is drawn.
 */
const UNREADABLE =
  'Файла нет на этом устройстве или он не читается. Если у собеседника осталась копия, попросите отправить её ещё раз.';
/**
 * Hooks can't be skipped, so `useWebShortcut` gets this when a message has no attachment. It is
 * made once, outside the component, so it stays the same object between renders.
 */
const noDocument = { name: '', mime: '', kind: 'file', bytes: 0 } as Attachment;

type ContactFilePreviewProps = {
  file: ChatFileEntry;
  /** The contact whose chat it is. */
  peer: string;
  /** A group, which has the file itself. */
  mediaSource?: ChatMediaSource;
  /** Who sent it. */
  author: string;
  onClose: () => void;
};

/** One file of a chat: a photo or video full screen, a voice message to be heard, a document to be opened elsewhere. */
export function ContactFilePreview({ file, peer, mediaSource, author, onClose }: ContactFilePreviewProps) {
  const { message, name, size, time, kind } = file;
  const { attachment } = message;
  const source = useMediaSource(mediaSource, peer);
  // Counts up with each press of the retry button; the new number is what asks the resource hook
  // for another load.
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  // The number below changes when this turns false. With no retries it goes from 0 + 0 to 0 + 1,
  // after two retries from 2 to 3, so a load that failed halfway through a download is repeated
  // without a tap.
  const isComing = !!message.mediaDownload || streamedVideoState(message) !== undefined;
  // Once it has come it is read again.
  const { resource, error: loadError } = useNativeMediaResource(source, message, peer, attempt + (isComing ? 0 : 1));
  const uri = resource?.url;
  const link = useWebShortcut(uri, attachment ?? noDocument);
  const { isBusy, run } = useTask();
  const [error, setError] = useState('');
  const isDocument = kind === 'file';

  // The effect below depends on this function, so it must stay the same one between renders. A new
  // one each time would open the document again and again.
  const open = useSteadyHandler(() => {
    // A file may become ready while the app is in the background. Nothing opens then, and the
    // button remains for later.
    if (!uri || !attachment || appState.current !== 'active') return;
    // A shortcut to a web page leads to its link; the shortcut file itself isn't handed to another
    // app.
    if (link.url) chooseWebLink(link.url);
    else void run(() => openNativeMedia(uri, attachment), setError);
  });
  // Waits until the shortcut has been read. Otherwise a link would be opened as a plain file
  // before its address is known.
  const isReady = isDocument && uri !== undefined && !link.isReading;
  // Whoever taps a document wants to read it.
  useEffect(() => {
    // Runs when the document becomes ready, not on later renders, so closing the other app doesn't
    // open it again.
    if (isReady) open();
  }, [isReady, open]);
  const save = () => {
    // A voice message may carry its type in `voice` instead of an attachment; with neither, the
    // type is empty.
    const mime = attachment?.mime ?? message.voice?.mime ?? '';
    // `uri!` holds because the save button is drawn only when there is a `uri`.
    void run(
      () => saveCopy(uri!, name, mime),
      setError,
      () => 'Не удалось сохранить файл. Повторите попытку.',
    );
  };

  // This return must stay below the hooks, as React needs the same ones on every render. Until
  // `uri` is there, a photo shows the panel with its loading text too.
  if (uri && attachment && isVisualFile(file)) {
    return <NativeMediaViewer uri={uri} meta={attachment} author={author} time={time} onClose={onClose} />;
  }
  // A failed load goes before an error of opening or saving. During a download it only means that
  // the file isn't complete yet, so the text doesn't send anyone to ask for another copy.
  const failure = loadError ? (isComing ? 'Файл ещё загружается.' : UNREADABLE) : error;
  return (
    <View style={styles.panel}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {name}
      </SectionText>
      <SectionText style={g.small}>{`${size} · ${chatFileTimeLabel(file)} ${chatFileDate(time)}`}</SectionText>
      {failure !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(failure)}
        </TransientNotice>
      )}
      {loadError && (
        <Button secondary onPress={retry}>
          {t('Попробовать снова')}
        </Button>
      )}
      {!uri && !loadError && <SectionText style={g.body}>{t('Открываем файл…')}</SectionText>}
      {uri && kind === 'voice' && <VoiceMessagePlayer message={message} peerKey={peer} mediaSource={mediaSource} />}
      {uri && isDocument && (
        <Button disabled={isBusy || !isReady} onPress={open}>
          {t(link.url ? 'Открыть ссылку' : 'Открыть файл')}
        </Button>
      )}
      {uri && (
        <Button secondary disabled={isBusy} onPress={save}>
          {t('Сохранить файл')}
        </Button>
      )}
    </View>
  );
}

const styles = StyleSheet.create({ panel: { gap: uiSize(14), padding: uiSize(20) } });
