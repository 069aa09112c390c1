/*
 * Lists the picked files as cards, each with a preview and a caption, above a row that adds more
 * files or sends them all. Captions, the HD choice, covering and removal go back through the
 * callbacks of the attachments object, and the changed items come down again as props. The only
 * state kept here is the still of a video, which useStill has drawn into a cache file and discards
 * with the card.
 */
import { useEffect, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { nativeMediaPreview } from '@/core/storage/cache/media-previews';
import { canMakeCleanCopies } from '@/native/clean-copy';
import { newCacheFile } from '@/platform/new-cache-file';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { Button } from '@/ui/kit/controls/button';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { Icon } from '@/ui/kit/icons/icon';
import { CloseButton, IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { memo } from '@/ui/theme/look';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { useAttachments } from './use-attachments';

type Attachments = ReturnType<typeof useAttachments>;

/** What was picked, each with its caption, before it is sent. */
export function GallerySection({ attachments }: { attachments: Attachments }) {
  // isFull shuts only the plus button; captions, removal and sending go on working with a full
  // list. The send button isn't disabled for an empty list, because send itself returns then.
  const { items, isBusy, isFull, canCover, pick, edit, cover, remove, send } = attachments;
  return (
    <>
      {items.map(file => (
        <PickedItem
          key={file.id}
          file={file}
          isBusy={isBusy}
          canCover={canCover}
          edit={edit}
          cover={cover}
          remove={remove}
        />
      ))}
      <View style={styles.actions}>
        <IconButton
          icon="plus"
          size={22}
          color={colors.blue}
          label={t('Добавить фото или видео')}
          disabled={isBusy || isFull}
          onPress={() => void pick()}
          style={({ pressed }) => [looks.add, (pressed || isBusy || isFull) && styles.faded]}
        />
        <View style={styles.send}>
          <Button onPress={() => void send()} disabled={isBusy}>
            {t('Отправить ({0})', [items.length])}
          </Button>
        </View>
      </View>
    </>
  );
}

/**
 * The callbacks take their types from what useAttachments returns, so a signature changed there
 * shows up here at compile time.
 */
type PickedItemProps = { file: PickedFile } & Pick<Attachments, 'isBusy' | 'canCover' | 'edit' | 'cover' | 'remove'>;

/**
 * An edit replaces the object of one file and leaves the others as they were, so memo can skip the
 * other cards while somebody types a caption. That works only as long as edit, cover and remove
 * keep their identity between renders; an inline function passed here would undo it.
 */
const PickedItem = memo(function PickedItem({ file, isBusy, canCover, edit, cover, remove }: PickedItemProps) {
  // A file may come without a caption or originalMedia; the defaults keep the text field
  // controlled and the checkbox plainly on or off. The HD switch sets two flags: turned on, a
  // photo gets originalMedia and originalPhoto both true, a video only originalMedia; turned off,
  // both are false.
  const { kind, uri, name, size, caption = '', originalMedia: isOriginal = false, cleanCopy } = file;
  // Called for images and files too, since hooks may not be conditional; for them it does no work
  // and gives undefined.
  const still = useStill(uri, kind === 'video');
  // An image is its own preview. A video has none until its still is drawn, and keeps the icon if
  // no preview comes back; a plain file always shows the icon.
  const picture = kind === 'image' ? uri : still;
  // A photo that already has a clean copy loses the HD switch but keeps the cover button, now
  // marked ✓, so it can be covered again.
  return (
    <View style={looks.item}>
      <View style={styles.row}>
        <View style={looks.preview}>
          {picture ? (
            <LocalPicture uri={picture} />
          ) : (
            <Icon name={kind === 'video' ? 'video' : 'file'} size={26} color={colors.blue} />
          )}
          <SectionText numberOfLines={1} style={styles.size}>
            {fileSize(size)}
          </SectionText>
        </View>
        <View style={styles.about}>
          <SectionText numberOfLines={2} style={[styles.name, { color: colors.ink }]}>
            {name}
          </SectionText>
          {kind === 'image' && canMakeCleanCopies() && (
            <Pressable
              accessibilityRole="button"
              accessibilityLabel={t('Скрыть личное')}
              disabled={isBusy || !canCover}
              onPress={() => cover(file)}
              style={({ pressed }) => [styles.cover, (pressed || isBusy || !canCover) && styles.faded]}
            >
              <SectionText style={[styles.coverText, { color: colors.blue }]}>
                {`${cleanCopy ? '✓' : '✧'} ${t('Чистая копия')}`}
              </SectionText>
            </Pressable>
          )}
        </View>
        {kind !== 'file' && !cleanCopy && (
          <Pressable
            {...choiceProps('checkbox', isOriginal)}
            accessibilityLabel={t(
              kind === 'image' ? 'Отправить фото без сжатия' : 'HD — отправить видео в высоком качестве',
            )}
            disabled={isBusy}
            onPress={() => edit(file, { originalMedia: !isOriginal, originalPhoto: kind === 'image' && !isOriginal })}
            style={styles.button}
          >
            <SectionText
              style={[
                styles.badge,
                { color: colors.muted },
                isOriginal && { color: colors.onAccent, backgroundColor: colors.blue },
              ]}
            >
              HD
            </SectionText>
          </Pressable>
        )}
        <CloseButton label={t('Убрать файл')} onPress={() => remove(file)} style={styles.button} />
      </View>
      <SectionTextInput
        accessibilityLabel={t('Подпись к фото или видео')}
        placeholder={t('Добавить подпись…')}
        placeholderTextColor={colors.muted}
        value={caption}
        multiline
        editable={!isBusy}
        onChangeText={text => edit(file, { caption: text })}
        style={looks.caption}
      />
    </View>
  );
});

/** By it people tell one film from another. Its file goes with the component. */
function useStill(uri: string, isVideo: boolean): string | undefined {
  const [still, setStill] = useState<string>();
  useEffect(() => {
    // Leaving here also means that no cleanup is registered, as there is no cache file to discard.
    if (!isVideo) return;
    // Asked for inside the effect, so that the cleanup closes over the same target: what this run
    // draws, this run discards, also when the uri changes and the effect starts over.
    const target = newCacheFile('still.jpg');
    const drawing = new AbortController();
    // Nobody waits for the drawing, so the card shows its icon meanwhile. Without a preview the
    // still is set to undefined.
    void nativeMediaPreview(uri, true, target, undefined, drawing.signal).then(preview => setStill(preview?.url));
    return () => {
      // The drawing is called off first and its file discarded after that; the other way round it
      // would still be under way when its target goes.
      drawing.abort();
      void discardPicked(target);
    };
  }, [uri, isVideo]);
  return still;
}

/**
 * The caption field grows with its lines from 44 to 120 units of uiSize and scrolls beyond that.
 */
const looks = themedStyles(() => ({
  item: {
    gap: uiSize(8),
    padding: uiSize(8),
    borderRadius: uiSize(16),
    borderWidth: 1,
    borderColor: colors.line,
  },
  preview: {
    width: uiSize(64),
    height: uiSize(64),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(12),
    overflow: 'hidden',
    backgroundColor: colors.blueLight,
  },
  caption: {
    minHeight: uiSize(44),
    maxHeight: uiSize(120),
    paddingHorizontal: uiSize(12),
    paddingVertical: uiSize(10),
    borderRadius: uiSize(12),
    fontSize: uiSize(15),
    color: colors.ink,
    backgroundColor: colors.background,
  },
  add: { width: uiSize(48), height: uiSize(48), borderRadius: uiSize(16), backgroundColor: colors.blueLight },
}));

/**
 * The size label lies over a picture and not over a surface of the theme, so its colours are
 * fixed: white on a dark strip whose alpha of 99, or 153 of 255, lets 40 percent of the picture
 * through.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center' },
  size: {
    position: 'absolute',
    left: 0,
    right: 0,
    bottom: 0,
    paddingVertical: 1,
    fontSize: uiSize(10),
    textAlign: 'center',
    color: '#ffffff',
    backgroundColor: '#10243a99',
  },
  about: { flex: 1, paddingHorizontal: uiSize(10) },
  name: { fontSize: uiSize(14), lineHeight: uiSize(19) },
  cover: { alignSelf: 'flex-start', minHeight: uiSize(44), justifyContent: 'center' },
  coverText: { fontSize: uiSize(13), fontWeight: '600' },
  button: { width: uiSize(44), height: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  badge: {
    paddingHorizontal: uiSize(6),
    paddingVertical: uiSize(3),
    borderRadius: uiSize(7),
    overflow: 'hidden',
    fontSize: uiSize(12),
    fontWeight: '700',
  },
  actions: { flexDirection: 'row', alignItems: 'center', gap: uiSize(12) },
  send: { flex: 1 },
  faded: { opacity: 0.5 },
});
