/*
 * Shows a message with an optional picture, title, caption, further content and a close button,
 * one below the other. The kind picks an entry of the look, and its plate decides what gets a
 * surface: notice lies behind everything, tape behind the title, summary behind title and caption.
 * Any other plate leaves the texts bare.
 */
import type { ReactNode } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { challengeArt, useChallengeLook, useUnits } from './challenge-look';
import { ChallengeSurface } from './surface';
import { Words } from './words';

type NoticeProps = {
  kind: 'empty' | 'roster' | 'retry' | 'finish';
  title: string;
  caption: string;
  children?: ReactNode;
  /** Closes it from its corner. */
  onClose?: (() => void) | undefined;
};

/** Tells something in the middle of a page. */
export function ChallengeNotice({ kind, title, caption, children, onClose }: NoticeProps) {
  const { notices, ink, paperInk } = useChallengeLook();
  const unit = useUnits();
  // A text size of 0 means that the look leaves that text out: name or about is then false and
  // draws nothing. The height counts for the notice and summary plates; a tape has its own minimum
  // of 27 units.
  const { picture, title: titleSize, caption: captionSize, plate, height = 0 } = notices[kind];
  const isCard = plate === 'notice';
  // Only the notice card puts paper under everything, so only there do the caption and the close
  // button take the paper ink.
  const colour = isCard ? paperInk : ink;
  // Made ahead because it has three possible places below: on the tape, in the summary, or bare.
  // The conditions there exclude each other, so it shows once.
  const name = titleSize > 0 && (
    <Words accessibilityRole="header" size={titleSize} bold centred colour={plate === 'tape' ? TAPE_INK : colour}>
      {title}
    </Words>
  );
  const about = captionSize > 0 && (
    <Words size={captionSize} centred colour={colour}>
      {caption}
    </Words>
  );
  const plated = { paddingHorizontal: unit(10), paddingVertical: unit(6) };
  return (
    <View style={[styles.notice, { gap: unit(4.7) }, isCard && { minHeight: unit(height), padding: unit(9) }]}>
      {isCard && <ChallengeSurface kind="notice" />}
      {picture && (
        <Image
          aria-hidden
          source={challengeArt(picture[0])}
          resizeMode="contain"
          fadeDuration={0}
          style={{ width: unit(picture[1]), height: unit(picture[2]) }}
        />
      )}
      {plate === 'tape' ? (
        <View style={[styles.plate, plated, { minHeight: unit(27) }]}>
          <ChallengeSurface kind="tape" />
          {name}
        </View>
      ) : (
        plate !== 'summary' && name
      )}
      {plate === 'summary' ? (
        <View style={[styles.summary, plated, { minHeight: unit(height), gap: unit(2) }]}>
          <ChallengeSurface kind="summary" />
          {name}
          {about}
        </View>
      ) : (
        about
      )}
      {children}
      {onClose && (
        <IconButton
          testID="challenge-finish-close"
          icon="close"
          color={colour}
          label={t('Закрыть')}
          onPress={onClose}
          style={styles.corner}
        />
      )}
    </View>
  );
}

/**
 * Used for a title on tape in each look, whatever its inks are.
 */
const TAPE_INK = '#382214';

const styles = StyleSheet.create({
  notice: { alignItems: 'center', justifyContent: 'center', alignSelf: 'stretch' },
  plate: { maxWidth: '100%', justifyContent: 'center' },
  summary: { alignSelf: 'stretch', justifyContent: 'center' },
  corner: { position: 'absolute', top: 4, right: 4 },
});
