/*
 * Draws one file of a chat inside a row that can be swiped open to delete it. A press goes to
 * open, a long press or the corner button to openMenu, and the swipe to reveal and then
 * askToDelete, all of them passed in from the archive's state. A tile shows the preview that its
 * message carries, and loads the file for a picture only when there is none. While files are being
 * selected, a check mark takes the place of the corner button and the swipe is off.
 */
import { useState } from 'react';
import { Image, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { useNativeMediaResource } from '@/screens/media/resource/media-resource';
import { type ChatMediaSource, useMediaSource } from '@/screens/media/resource/media-source';
import { usePictureOf } from '@/screens/message/media/loaded-media';
import { SwipeContactRow } from '@/screens/people/rows/swipe-contact-row';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { Icon } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { memo } from '@/ui/theme/look';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { type ChatFileEntry, isVisualFile } from './chat-files';
import type { FileArchive } from './use-file-archive';

const LONG_PRESS_MS = 450;
/**
 * Added on each side of the corner button, which is 28 wide: before scaling it answers within 9 +
 * 28 + 9 = 46.
 */
const MORE_REACH = uiSize(9);
/**
 * The list works out its own height from this too, so a change here moves both.
 */
export const LINE_HEIGHT = uiSize(72);

type ArchiveFileProps = {
  file: ChatFileEntry;
  /** The contact whose chat it is. */
  peer: string;
  mediaSource: ChatMediaSource | undefined;
  /** The day of the file. */
  day: string;
  isSelecting: boolean;
  isSelected: boolean;
  isRevealed: boolean;
  isBusy: boolean;
} & Pick<FileArchive, 'open' | 'openMenu' | 'reveal' | 'askToDelete'>;

/** A photo or video as a tile, anything else as a line. It is drawn again only when something of its own has changed. */
export const ArchiveFile = memo(function ArchiveFile(props: ArchiveFileProps) {
  const { file, peer, mediaSource, day, isSelecting, isSelected, isRevealed, isBusy } = props;
  // They take the file as an argument, so the same functions can serve all rows. A new closure for
  // each row would make memo draw it again.
  const { open, openMenu, reveal, askToDelete } = props;
  const { name, size, kind } = file;
  const isTile = isVisualFile(file);
  // The long press, the menu event and the corner button share this, so they lead to the same
  // menu.
  const hold = () => openMenu(file);
  // In a browser the second button of a mouse and the keyboard's menu key do what a long press does.
  const contextMenu = {
    // Without preventDefault the browser would open its own menu as well.
    onContextMenu(event: { preventDefault(): void }) {
      event.preventDefault();
      hold();
    },
  };
  // A press calls open in both modes, so telling opening from selecting is left to open; here only
  // the spoken label changes. The pressed state is given just while selecting and is undefined
  // otherwise, since a file that merely opens is no toggle.
  return (
    <SwipeContactRow
      name={name}
      deleteLabel={t('Удалить файл: ') + name}
      railWidth={uiSize(64)}
      open={isRevealed}
      disabled={isBusy || isSelecting}
      backgroundColor={colors.surface}
      onReveal={isOpen => reveal(file, isOpen)}
      onDelete={() => askToDelete([file])}
    >
      <Pressable
        {...contextMenu}
        accessibilityRole="button"
        accessibilityLabel={t(isSelecting ? 'Выбрать файл: ' : 'Открыть файл: ') + name}
        {...pressedProps(isSelecting ? isSelected : undefined)}
        disabled={isBusy}
        delayLongPress={LONG_PRESS_MS}
        onLongPress={hold}
        onPress={() => open(file)}
        style={[isTile ? looks.tile : looks.line, isSelected && looks.selected]}
      >
        {isTile ? (
          <>
            <Thumbnail file={file} peer={peer} mediaSource={mediaSource} />
            <SectionText style={styles.size}>{size}</SectionText>
          </>
        ) : (
          <>
            <Icon name={kind === 'voice' ? 'mic' : 'file'} size={24} color={colors.blue} />
            <View style={styles.words}>
              <SectionText numberOfLines={2} style={looks.name}>
                {name}
              </SectionText>
              <SectionText numberOfLines={1} style={looks.detail}>
                {`${size} · ${day}`}
              </SectionText>
            </View>
          </>
        )}
      </Pressable>
      {isSelecting ? (
        <View style={[styles.corner, looks.mark, isSelected && { backgroundColor: colors.blue }]}>
          {isSelected && <Icon name="check" size={16} color={colors.onAccent} />}
        </View>
      ) : (
        <IconButton
          icon="more"
          size={18}
          color={colors.ink}
          label={t('Действия с файлом: ') + name}
          disabled={isBusy}
          hitSlop={MORE_REACH}
          onPress={hold}
          style={[styles.corner, looks.more]}
        />
      )}
    </SwipeContactRow>
  );
});

type ThumbnailProps = Pick<ArchiveFileProps, 'file' | 'peer' | 'mediaSource'>;

/**
 * Builds the tile in layers: an icon at the bottom, the picture over it, and the play sign of a
 * video on top. The icon needs no condition of its own: it is covered once a picture is drawn, and
 * stays in view while one is loading, absent or broken.
 */
function Thumbnail(props: ThumbnailProps) {
  const { kind, message } = props.file;
  // With a preview LoadedThumbnail isn't mounted, so its hooks don't ask for the file.
  const sent = message.attachment?.delivery?.preview;
  return (
    <View style={styles.thumbnail}>
      <View style={kind === 'video' && styles.besidePlay}>
        <Icon name={kind === 'video' ? 'video' : 'photo'} size={26} color={colors.muted} />
      </View>
      {sent ? (
        <Image source={{ uri: sent }} resizeMode="cover" style={StyleSheet.absoluteFill} />
      ) : (
        <LoadedThumbnail {...props} />
      )}
      {kind === 'video' && (
        <View style={styles.play}>
          <Icon name="play" size={20} color="#ffffff" />
        </View>
      )}
    </View>
  );
}

/** Its file is held only while this is drawn, which the list does for what is near. */
function LoadedThumbnail({ file: { kind, message }, peer, mediaSource }: ThumbnailProps) {
  const source = useMediaSource(mediaSource, peer);
  const { resource } = useNativeMediaResource(source, message, peer, 0);
  const picture = usePictureOf(resource, kind === 'video');
  // Keeps the address that failed and not just a flag, so that a new picture gets its own try:
  // after "a" has failed, "b" is still drawn.
  const [broken, setBroken] = useState<string>();
  if (!picture || picture === broken) return null;
  return <LocalPicture uri={picture} onFailure={() => setBroken(picture)} />;
}

/**
 * Tiles and lines have a border even when not selected, so selecting changes its colour and moves
 * nothing. The right padding of a line, 48, clears the corner button, which reaches 8 + 28 = 36
 * from the edge. The d9 after the surface colour is its opacity, 217 of 255 or about 85%, which
 * works only if that colour is written with six hex digits. The mark lets pointer events through,
 * so a press on it still reaches the file.
 */
const looks = themedStyles(() => ({
  tile: {
    aspectRatio: 1.25,
    borderRadius: uiSize(14),
    borderWidth: uiSize(2),
    borderColor: colors.line,
    overflow: 'hidden',
    backgroundColor: colors.background,
  },
  line: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: LINE_HEIGHT,
    paddingLeft: uiSize(12),
    paddingRight: uiSize(48),
    paddingVertical: uiSize(6),
    borderRadius: uiSize(14),
    borderWidth: uiSize(2),
    borderColor: colors.line,
  },
  selected: { borderColor: colors.blue },
  name: { fontSize: uiSize(15), lineHeight: uiSize(20), color: colors.ink },
  detail: { fontSize: uiSize(12), lineHeight: uiSize(17), color: colors.muted },
  more: { backgroundColor: `${colors.surface}d9` },
  mark: { borderWidth: uiSize(2), borderColor: colors.blue, backgroundColor: colors.surface, pointerEvents: 'none' },
}));

/**
 * The check mark and the menu button share one corner, so one stands where the other was. The play
 * sign has no offsets and is centred by the thumbnail around it; the icon of a video moves to the
 * upper left to leave it that place. Colours that lie on pictures are fixed, not taken from the
 * theme.
 */
const styles = StyleSheet.create({
  thumbnail: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  besidePlay: { position: 'absolute', top: uiSize(8), left: uiSize(8) },
  play: {
    width: uiSize(38),
    height: uiSize(38),
    position: 'absolute',
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(19),
    backgroundColor: '#00000073',
  },
  size: {
    position: 'absolute',
    left: uiSize(6),
    bottom: uiSize(6),
    paddingHorizontal: uiSize(6),
    paddingVertical: 1,
    borderRadius: uiSize(8),
    overflow: 'hidden',
    fontSize: uiSize(11),
    color: '#ffffff',
    backgroundColor: '#10243a99',
  },
  words: { flex: 1 },
  corner: {
    position: 'absolute',
    top: uiSize(8),
    right: uiSize(8),
    width: uiSize(28),
    height: uiSize(28),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(14),
  },
});
