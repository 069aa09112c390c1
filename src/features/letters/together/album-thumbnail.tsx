/*
 * Draws the small picture of a letter in the album. The letter's content gives a kind, and an
 * opened letter also gets a still, which is drawn asynchronously. The picture takes the best that
 * is there: the still, else an icon for the kind, else the art of the room.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { letterStill } from '@/chat/letters/letter-still';
import { t } from '@/core/i18n/language';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useHub } from '@/screens/shell/messenger-context';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { FillingPicture } from '@/ui/kit/light/filling-picture';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../look/appearance';
import { Plate } from '../look/plate';

type TogetherAlbumThumbnailProps = {
  letter: SocialLetter;
  size?: number;
  /** Less than half as high as it is wide. */
  wide?: boolean;
};

const icons: Readonly<Record<string, IconName>> = { image: 'photo', video: 'video', audio: 'mic', file: 'file' };

/** On a smaller one, the sign that the letter is on the device stands alone. */
const LEAST_FOR_WORDS = 140;

/** What stands for an opened letter in the album. A closed one shows nothing of what it holds. */
export function TogetherAlbumThumbnail({ letter, size = 160, wide = false }: TogetherAlbumThumbnailProps) {
  const { room, palette } = useEnvelopeAppearance('together');
  const isOpened = letter.openedAt !== undefined;
  const still = useStill(letter, isOpened);
  const kind = kindOf(letter);
  const isFilm = kind === 'video';
  // By default the box is 160 wide and 0.75 × 160 = 120 high; a wide one is 0.42 × 160 = 67.2
  // high. The icon also bridges the time until a still is drawn, and remains if that fails.
  return (
    <View style={[styles.box, { width: size, height: (wide ? 0.42 : 0.75) * size, backgroundColor: palette.soft }]}>
      {still ? (
        <FillingPicture uri={still} label={t(isFilm ? 'Просмотр видео' : 'Просмотр фото')} />
      ) : kind ? (
        <Icon name={icons[kind] ?? 'envelope'} size={36} color={palette.muted} />
      ) : (
        <Plate source={room.art} mode="cover" />
      )}
      {still && isFilm && (
        <View style={styles.play}>
          <Icon name="play" size={22} color="#ffffff" />
        </View>
      )}
      {isOpened && (
        <View style={styles.saved}>
          <Icon name="check" size={14} color="#ffffff" />
          {size >= LEAST_FOR_WORDS && (
            <SectionText matchIos numberOfLines={2} style={styles.label}>
              {t('Сохранено на устройстве')}
            </SectionText>
          )}
        </View>
      )}
    </View>
  );
}

/**
 * Gives the still of an opened letter, and undefined while it is being drawn, after a failure or
 * without a hub.
 */
function useStill(letter: SocialLetter, isOpened: boolean): string | undefined {
  const hub = useHub(hub => hub);
  const [still, setStill] = useState<string>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is in a letter never changes
  useEffect(() => {
    if (!hub || !isOpened) return;
    const drawing = new AbortController();
    // A result that comes after the abort is dropped, or it could replace the still of the letter
    // shown by then. A failure is swallowed on purpose: the icon stays.
    letterStill(hub, letter, drawing.signal).then(
      drawn => drawing.signal.aborted || setStill(drawn),
      () => {},
    );
    return () => {
      // Clearing the still keeps the old letter's picture from standing for the next one.
      drawing.abort();
      setStill(undefined);
    };
  }, [hub, letter.id, letter.peer, letter.from, isOpened]);
  return still;
}

function kindOf({ attachment, bundle, voice }: SocialLetter): string | undefined {
  // The first image or video of a bundle wins over the attachment, and that over a voice. A bundle
  // of a sound and a video gives 'video'; a letter with words alone gives nothing, and so the
  // room's art.
  const visual = bundle?.find(({ kind }) => kind === 'image' || kind === 'video');
  return visual?.kind ?? attachment?.kind ?? (voice && 'audio');
}

const styles = StyleSheet.create({
  box: { alignItems: 'center', justifyContent: 'center', overflow: 'hidden' },
  play: { padding: 11, borderRadius: 22, backgroundColor: '#00000073' },
  saved: {
    position: 'absolute',
    left: 0,
    right: 0,
    bottom: 0,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 4,
    paddingHorizontal: 6,
    paddingVertical: 3,
    backgroundColor: '#000000a6',
  },
  label: { flexShrink: 1, fontSize: 11, lineHeight: 15, color: '#ffffff' },
});
