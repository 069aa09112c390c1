/*
 * Holds two separate settings pages, one for attachments in chats and one for stories. Each reads
 * and writes its own policy through the shared editor, and they have only the choices of video in
 * common. The tables pair the value that the server knows with the text for people, and their
 * types keep out values that the records don't allow.
 */
import { t } from '@/core/i18n/language';
import type { PhotoQuality, VideoQuality } from '@/net/api/records/media-quality';
import type { StoryQuality } from '@/net/api/records/story-quality';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminChoices } from '../form/fields';
import { AdminEditor } from '../form/record-editor';
import type { AdminSectionProps } from '../section-props';
import { adminSettingTitles } from './titles';

/**
 * The values are names, and the sizes appear only in the labels: `standard` is the one of up to
 * 1600 px.
 */
const PHOTOS: readonly (readonly [PhotoQuality, string])[] = [
  ['original', 'Оригинал · без сжатия'],
  ['standard', 'Стандартное · до 1600 px'],
  ['high', 'Высокое · до 2560 px'],
];
/**
 * Used by both pages, so a quality added or removed here changes for chats and stories at once.
 */
const VIDEOS: readonly (readonly [VideoQuality, string])[] = [
  ['original', 'Оригинал · без сжатия'],
  ['480p', '480p'],
  ['720p', '720p'],
  ['1080p', '1080p'],
];
/**
 * Not to be mixed up with the photos of chats: here the values are the sizes themselves, as
 * strings. 1600 px is '1600' for a story but `standard` for a chat.
 */
const STORY_PHOTOS: readonly (readonly [StoryQuality['photo'], string])[] = [
  ['1280', '1280 px'],
  ['1600', '1600 px'],
  ['2560', 'Высокое · до 2560 px'],
  ['original', 'Оригинал · без сжатия'],
];

/** How photos and videos leave devices for a chat, unless somebody chooses otherwise. */
export function MediaSettings({ client, ...ways }: AdminSectionProps) {
  // Photo and video are saved together as one draft. Each choice copies the draft and replaces its
  // own field, so changing the photo keeps a video quality that was chosen before but isn't saved
  // yet.
  return (
    <AdminEditor
      {...ways}
      title={adminSettingTitles.media}
      read={() => client.getAdminMediaPolicy()}
      write={draft => client.updateAdminMediaPolicy(draft)}
    >
      {(draft, edit) => (
        <>
          <AdminChoices
            label="Фото по умолчанию"
            value={draft.photo}
            options={PHOTOS}
            onChange={photo => edit({ ...draft, photo })}
          />
          <AdminChoices
            label="Видео по умолчанию"
            value={draft.video}
            options={VIDEOS}
            onChange={video => edit({ ...draft, video })}
          />
          <SectionText style={g.small}>
            {t('Кнопка HD у фотографии всегда отправляет оригинал, независимо от этих настроек.')}
          </SectionText>
        </>
      )}
    </AdminEditor>
  );
}

export function StorySettings({ client, ...ways }: AdminSectionProps) {
  // Built like the page for chats, but with the requests of the story policy, so that saving here
  // leaves the defaults for chats alone.
  return (
    <AdminEditor
      {...ways}
      title={adminSettingTitles.stories}
      read={() => client.getAdminStoryPolicy()}
      write={draft => client.updateAdminStoryPolicy(draft)}
    >
      {(draft, edit) => (
        <>
          <SectionText style={g.small}>
            {t('Отдельные настройки новых историй. Качество вложений в чатах не меняется.')}
          </SectionText>
          <AdminChoices
            label="Фото историй"
            value={draft.photo}
            options={STORY_PHOTOS}
            onChange={photo => edit({ ...draft, photo })}
          />
          <AdminChoices
            label="Видео историй"
            value={draft.video}
            options={VIDEOS}
            onChange={video => edit({ ...draft, video })}
          />
          <SectionText style={g.small}>
            {t(
              'Видео историй — до 60 секунд. Размер сохраняет пропорции; 480p ограничивает короткую сторону 480 px. Сжатие выполняется на устройстве.',
            )}
          </SectionText>
        </>
      )}
    </AdminEditor>
  );
}
