/*
 * Lists what is attached to a draft, with a way to take it away, and draws a single attachment in
 * one of two layouts. The list passes the mailbox's reader and remover to each row. Whether a row
 * has onRemove then decides between a bordered card with a small picture and a plain row with the
 * medium drawn large below. The media component reads the bytes itself and may report a film's
 * length back to the row.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import type { MailboxDraftAsset } from '@/model/letters/drafts/mailbox-draft';
import { voiceTime } from '@/screens/media/recording/voice-time';
import { RevealedPart } from '@/ui/kit/pages/page';
import { SectionText } from '@/ui/kit/text/section-text';
import type { Mailbox } from '../drafts/use-mailbox';
import type { EnvelopePalette } from '../looks/envelope-look';
import type { ReadAsset } from './draft-file';
import { SupportDraftMedia } from './draft-media';

type MailboxDraftAttachmentProps = {
  asset: MailboxDraftAsset;
  palette: EnvelopePalette;
  /** Without it only the name of the medium is shown. */
  read?: ReadAsset;
  /** Without it the row is there to be looked at. */
  onRemove?: () => void;
  disabled: boolean;
};

type DraftAttachmentsProps = { mailbox: Mailbox; palette: EnvelopePalette; disabled: boolean };

/** All that goes with the letter in a mailbox, to look at and to take away. */
export function MailboxDraftAttachments({ mailbox, palette, disabled }: DraftAttachmentsProps) {
  const { assets } = mailbox.draft;
  // Holds the attachments of the first render for good. Later ones are framed by RevealedPart, and
  // since this list never changes, an attachment keeps its frame type and isn't mounted anew.
  const [known] = useState(assets);
  return assets.map(asset => {
    // What has just been added may stand out of sight.
    const Frame = known.some(({ id }) => id === asset.id) ? View : RevealedPart;
    return (
      <Frame key={asset.id}>
        <MailboxDraftAttachment
          asset={asset}
          palette={palette}
          read={mailbox.read}
          disabled={disabled}
          onRemove={() => void mailbox.remove(asset.id)}
        />
      </Frame>
    );
  });
}

/**
 * Has no entry for files, which go by their own name.
 */
const names = { audio: 'Голосовое сообщение', image: 'Картинка', video: 'Видео' } as const;

/** What goes with a letter that is being written. */
export function MailboxDraftAttachment(props: MailboxDraftAttachmentProps) {
  const { asset, palette, read, onRemove, disabled } = props;
  const { kind, bytes } = asset;
  const [playedSeconds, setPlayedSeconds] = useState(0);
  const name = kind === 'file' ? asset.name : t(names[kind]);
  // The stored duration is in milliseconds and wins: 65400 gives 65. Without it the length
  // reported by the player counts, which is 0 until then.
  const seconds = Math.floor(asset.duration === undefined ? playedSeconds : asset.duration / 1000);
  // A length still unknown, or under a second, is left out, and the caption joins just the name
  // and the size.
  const length = kind === 'video' && seconds >= 1 ? voiceTime(seconds) : undefined;
  const isSeen = kind === 'image' || kind === 'video';
  // Undefined without a reader, which switches off every medium below and leaves the caption.
  const media = read && { asset, read, suspended: disabled };
  // Used by both layouts. The small picture needs onRemove, so a film or photo isn't shown twice
  // in the plain row. A recording takes the place of the caption, and gets the palette's tones
  // only on a card, whose surface isn't paper.
  const line = (
    <View style={styles.line}>
      {media && isSeen && onRemove && <SupportDraftMedia {...media} compact onDuration={setPlayedSeconds} />}
      <View style={styles.middle}>
        {media && kind === 'audio' ? (
          <SupportDraftMedia {...media} tones={onRemove && palette} />
        ) : (
          <SectionText matchIos style={[styles.caption, { color: palette.muted }]}>
            {[name, length, fileSize(bytes)].filter(Boolean).join(' · ')}
          </SectionText>
        )}
      </View>
      {onRemove && (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={`${t('Убрать вложение из конверта: ')}${name}`}
          disabled={disabled}
          onPress={onRemove}
          style={[styles.remove, disabled && styles.disabled]}
        >
          <SectionText matchIos style={[styles.cross, { color: palette.ink }]}>
            ×
          </SectionText>
        </Pressable>
      )}
    </View>
  );
  if (onRemove) {
    return <View style={[styles.card, { backgroundColor: palette.surface, borderColor: palette.line }]}>{line}</View>;
  }
  return (
    <View style={styles.whole}>
      {line}
      {media && isSeen && <SupportDraftMedia {...media} onDuration={setPlayedSeconds} />}
    </View>
  );
}

/**
 * A least width of 0 lets the middle shrink below its text, so a long file name doesn't push the
 * cross out of the row.
 */
const styles = StyleSheet.create({
  card: { padding: 8, borderWidth: 1, borderRadius: 16 },
  whole: { gap: 8 },
  line: { flexDirection: 'row', alignItems: 'center', gap: 10 },
  middle: { flex: 1, minWidth: 0 },
  caption: { fontSize: 15, lineHeight: 20 },
  remove: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  disabled: { opacity: 0.5 },
  cross: { fontSize: 26, lineHeight: 30 },
});
