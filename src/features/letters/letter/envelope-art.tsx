import { Image } from 'react-native';
import { covered } from '@/ui/kit/windows/covered';
import { useEnvelopeAppearance } from '../look/envelope-styles';
import { jointDesigns, jointStyle } from '../look/joint-designs';

type TogetherEnvelopeArtProps = {
  size?: number;
  /** The place where the two meet, or the closed letter. */
  variant?: 'detail' | 'card';
};

/** The picture of letters for two, as their look has it. */
export function TogetherEnvelopeArt({ size = 280, variant = 'detail' }: TogetherEnvelopeArtProps) {
  const style = jointStyle(useEnvelopeAppearance('together').id);
  const { cover, room } = jointDesigns[style];
  const isCard = variant === 'card';
  const height = Math.round(size * (isCard || style === 'j4' ? 0.72 : 0.67));
  return (
    <Image
      {...covered}
      source={isCard ? cover : room}
      resizeMode="cover"
      fadeDuration={0}
      style={{ width: size, height, borderRadius: style === 'j3' ? 2 : 8 }}
    />
  );
}
