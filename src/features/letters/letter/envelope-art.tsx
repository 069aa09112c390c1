import { Image } from 'react-native';
import { covered } from '@/ui/kit/windows/covered';
import { useEnvelopeAppearance } from '../look/appearance';

type TogetherEnvelopeArtProps = {
  size?: number;
  /** The place where the two meet, or the closed letter. */
  variant?: 'detail' | 'card';
};

/** The picture of letters for two, as their look has it. */
export function TogetherEnvelopeArt({ size = 280, variant = 'detail' }: TogetherEnvelopeArtProps) {
  const { cover, room, corners } = useEnvelopeAppearance('together');
  const isCard = variant === 'card';
  const height = Math.round(size * (isCard ? 0.72 : room.height));
  return (
    <Image
      {...covered}
      source={isCard ? cover : room.art}
      resizeMode="cover"
      fadeDuration={0}
      style={{ width: size, height, borderRadius: corners.picture }}
    />
  );
}
