import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { artwork } from '@/platform/artwork';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import type { EnvelopeMode } from '../looks/look-list';

type SocialHomeCard = { key: EnvelopeMode; eyebrow: string; title: string; hint: string };

/** Both kinds of letters as the home of all that people do together has them. Texts are in Russian. */
export const socialHomeCards: readonly SocialHomeCard[] = [
  {
    key: 'support',
    eyebrow: '02 · ПОДДЕРЖАТЬ',
    title: 'Открой, когда понадобится',
    hint: 'Близкий откроет, когда захочет.',
  },
  {
    key: 'together',
    eyebrow: '03 · РАЗДЕЛИТЬ МОМЕНТ',
    title: 'Откроем вместе',
    hint: 'Вы откроете вдвоём, когда оба будете готовы.',
  },
];

/** The line above the title of the card at `position`, with its number there. */
export function socialEyebrow({ eyebrow }: SocialHomeCard, position: number): string {
  return t(eyebrow).replace(/^\d\d/, String(position + 1).padStart(2, '0'));
}

const pictures = {
  support: artwork('together/support-envelope-v133'),
  together: artwork('together/joint-envelope-v133'),
};

export function TogetherEnvelopeCardArt({ kind, size = 80 }: { kind: EnvelopeMode; size?: number }) {
  const side = uiSize(size);
  return (
    <View
      {...covered}
      testID={`together-envelope-art-${kind}`}
      style={[coveredStyle, styles.art, { width: side, height: side }]}
    >
      <Image source={pictures[kind]} resizeMode="contain" fadeDuration={0} style={styles.picture} />
    </View>
  );
}

const styles = StyleSheet.create({ art: { flexShrink: 0 }, picture: { width: '100%', height: '100%' } });
