/*
 * Shows one medium of a draft, as a small tile or large in a frame, and opens it in a viewer when
 * pressed. The bytes must first become a file: useDraftFile writes it while it is wanted and
 * removes it afterwards. The state isOpen therefore does two things, asking for the file and
 * showing the viewer. Recordings take a shorter path and go to a sound player.
 */
import { type ReactNode, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { MailboxDraftAsset } from '@/model/letters/drafts/mailbox-draft';
import { isEnvelopeReel, sentKind } from '@/model/letters/social-bundle';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { NativeVideo } from '@/screens/media/video/native-video';
import { NativeMediaViewer } from '@/screens/media/viewer/media-viewer';
import { Icon } from '@/ui/kit/icons/icon';
import { FillingPicture } from '@/ui/kit/light/filling-picture';
import { SectionText } from '@/ui/kit/text/section-text';
import { EnvelopeMediaFrame } from '../look/media-frame';
import type { EnvelopePalette } from '../looks/envelope-look';
import { LetterSound } from '../together/letter-sound';
import { type ReadAsset, useDraftFile } from './draft-file';

type SupportDraftMediaProps = {
  asset: MailboxDraftAsset;
  read: ReadAsset;
  /** It can't be played or opened now. */
  suspended?: boolean;
  /** A small square. */
  compact?: boolean;
  /** Of a film that nothing else tells the length of. In seconds. */
  onDuration?: (seconds: number) => void;
  /** Of a recording that doesn't stand on paper. */
  tones?: Pick<EnvelopePalette, 'ink' | 'muted'> | undefined;
};

/** A photo, film or recording of a letter that is being written. */
export function SupportDraftMedia(props: SupportDraftMediaProps) {
  const { asset, read, suspended = false, compact = false, onDuration } = props;
  const { kind, preview, name, mime, bytes } = asset;
  const [isOpen, setOpen] = useState(false);
  // A tile with a preview needs no file until it is opened, and gives it up again on closing.
  // Without a preview, or when drawn large, the medium is read at once.
  const isWanted = kind !== 'file' && (!compact || !preview || isOpen);
  const { uri, hasFailed } = useDraftFile(asset, read, isWanted);
  // Comes before the other cases, so a failed read replaces a tile or a player with the message
  // too.
  if (hasFailed) {
    return (
      <SectionText matchIos role="alert" style={styles.failure}>
        {t('Не удалось прочитать вложение черновика.')}
      </SectionText>
    );
  }
  if (kind === 'audio') {
    const { duration, waveform } = asset;
    const sound = { duration, waveform, suspended, tones: props.tones };
    return uri ? <LetterSound uri={uri} {...sound} /> : null;
  }
  // A tile is drawn even before its file exists and so holds its place in the row. The large form
  // waits for the file, also when there is a preview.
  if (kind === 'file' || !(uri || compact)) return null;

  const isVideo = kind === 'video';
  const isRound = isEnvelopeReel(asset);
  const isFilling = compact || isRound;
  // A large photo passes over its preview and is drawn from the file.
  const still = compact || isVideo ? preview : undefined;
  // The preview wins over the file. A film without one is drawn by a player, which is taken away
  // while the viewer is open so that two don't run on the same file; a photo stays. Only this
  // player reports the duration, so a film with a preview reports none.
  const face = (style: object, mark: ReactNode) => (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t(isVideo ? 'Просмотр видео' : 'Просмотр фото')}
      disabled={suspended}
      onPress={() => setOpen(true)}
      style={style}
    >
      {still ? (
        <FillingPicture uri={still} resizeMode={isFilling ? 'cover' : 'contain'} />
      ) : (
        uri &&
        !(isVideo && isOpen) &&
        (isVideo ? (
          <NativeVideo preview uri={uri} contentFit={isFilling ? 'cover' : 'contain'} onDuration={onDuration} />
        ) : (
          <LocalPicture uri={uri} resizeMode={isFilling ? 'cover' : 'contain'} />
        ))
      )}
      {isVideo && mark}
    </Pressable>
  );
  // Pressing a tile with a preview merely starts the writing of its file. The viewer needs both
  // isOpen and the uri, so it appears once the file is there.
  return (
    <>
      {compact ? (
        face(styles.tile, <Icon name="play" size={18} color="#ffffff" />)
      ) : (
        <EnvelopeMediaFrame round={isRound}>
          {face(
            [styles.whole, isVideo && styles.dark, isRound ? styles.round : styles.wide],
            <View style={styles.badge}>
              <Icon name="play" size={24} color="#ffffff" />
            </View>,
          )}
        </EnvelopeMediaFrame>
      )}
      {isOpen && uri && (
        <NativeMediaViewer
          uri={uri}
          meta={{ name, mime, bytes, kind: sentKind(kind) }}
          fullscreenVideo
          backSwipe
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}

/**
 * Spread into several styles below. As const keeps the words as literal types, which the style
 * sheet demands.
 */
const middle = { alignItems: 'center', justifyContent: 'center' } as const;

const styles = StyleSheet.create({
  failure: { flexShrink: 1, fontSize: 15, lineHeight: 20, color: '#a03840' },
  tile: { ...middle, width: 56, height: 56, borderRadius: 8, overflow: 'hidden', backgroundColor: '#26323b' },
  whole: { ...middle, width: '100%', overflow: 'hidden' },
  dark: { backgroundColor: '#18232c' },
  wide: { height: 200 },
  round: { height: '100%', borderRadius: 9999 },
  badge: { ...middle, width: 48, height: 48, borderRadius: 24, backgroundColor: '#000000a0' },
});
