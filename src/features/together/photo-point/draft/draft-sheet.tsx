import { StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointSurface } from '../look/surface';
import { PhotoPointStationery } from '../look/texture';
import { PhotoPointCamera } from '../photo/camera';
import { PhotoPointFullscreen } from '../photo/fullscreen';
import { PhotoPointUnavailablePanel } from '../photo/unavailable';
import { ChatPhotos } from './chat-photos';
import { DraftEditor, draftCanvas } from './editor';
import { PhotoPointNote } from './notices';
import { DraftOptions } from './options';
import { PhotoSources } from './sources';
import { type DraftControl, isCameraFailure, useDraft } from './use-draft';

export type PhotoPointDraftSheetProps = {
  chat: OpenChat;
  recipientName: string;
  /** The photos of the chat. */
  entries: readonly ToolEntry[];
  /** One of them was chosen. */
  onExisting: (entry: ToolEntry) => void;
  /** A new one has been sent. */
  onSent: () => void;
  onClose: () => void;
};

/** Where people ask about a photo: they take or choose it, put a finger on it, and write what they want to know. */
export function PhotoPointDraftSheet(props: PhotoPointDraftSheetProps) {
  const { chat, onSent, onClose, ...rest } = props;
  return <DraftPage {...rest} draft={useDraft(chat, onSent, onClose)} />;
}

type DraftPageProps = Pick<PhotoPointDraftSheetProps, 'recipientName' | 'entries' | 'onExisting'> & {
  draft: DraftControl;
};

/** The page of such a question, as far as it has come. */
export function DraftPage({ draft, recipientName, entries, onExisting }: DraftPageProps) {
  const look = usePhotoPointLook();
  const { page, overlay, failure, photos, isSaved, doing, point, looked, back } = draft;
  if (page === 'camera') {
    return (
      <PhotoPointCamera
        onShot={draft.shot}
        onGallery={() => {
          back();
          draft.choose('gallery');
        }}
        onFailure={draft.cameraFailed}
        onClose={back}
      />
    );
  }

  const isEditing = page === 'photo' && !failure;
  const isComparing = isEditing && photos.length > 1;
  const { question } = look.source;
  const ownSubtitle = page !== 'sources' ? look.draft.subtitle : question.isInStrip && question.says;
  const subtitle = isComparing
    ? 'Сопоставьте нужное место на двух снимках.'
    : page === 'chat'
      ? 'Выберите фото из переписки.'
      : ownSubtitle;
  const layer = isEditing && overlay;
  return (
    <PhotoPointSurface
      title={t(isComparing ? 'Сравнить с фото' : page === 'chat' ? look.source.chatTitle : 'Покажи где')}
      subtitle={subtitle ? t(subtitle) : undefined}
      stage={isComparing ? 'comparison' : isEditing ? 'editor' : 'source'}
      isSheet={page === 'sources' && !failure && look.source.place !== 'page'}
      busy={doing === 'sending'}
      onMenu={isEditing ? draft.toggleOptions : undefined}
      onUndo={isEditing && point && !isSaved ? () => draft.place(undefined) : undefined}
      overlay={
        layer === 'options' ? (
          <DraftOptions draft={draft} />
        ) : layer ? (
          <PhotoPointFullscreen
            {...draftCanvas(draft, looked)}
            isPrecise={layer === 'magnifier'}
            onClose={() => draft.show(undefined)}
          />
        ) : undefined
      }
      onOverlayClose={() => draft.show(undefined)}
      onClose={back}
    >
      <View style={[styles.page, look.sheet && styles.paper]}>
        {!isComparing && <PhotoPointStationery>{!isEditing && look.sheet?.list}</PhotoPointStationery>}
        {subtitle && !look.strip && <PhotoPointNote text={subtitle} />}
        {failure ? (
          <PhotoPointUnavailablePanel
            title={isCameraFailure(failure.text) ? t('Нет доступа к камере') : undefined}
            detail={t(failure.text)}
            retry={isCameraFailure(failure.text) ? t('Из галереи') : undefined}
            disabled={!!doing}
            onRetry={draft.retry}
            onBack={back}
          />
        ) : page === 'sources' ? (
          <PhotoSources draft={draft} recipientName={recipientName} hasPhotos={entries.length > 0} />
        ) : page === 'chat' ? (
          <ChatPhotos entries={entries} disabled={!!doing} onChoose={onExisting} />
        ) : (
          <DraftEditor draft={draft} />
        )}
      </View>
    </PhotoPointSurface>
  );
}

const styles = StyleSheet.create({
  page: { flexGrow: 1, gap: uiSize(12) },
  paper: { padding: uiSize(12) },
});
