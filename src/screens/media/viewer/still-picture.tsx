import { FillingPicture } from '@/ui/kit/light/filling-picture';
import { LocalPicture } from '../resource/local-picture';

type StillPictureProps = { uri: string; onFailure?: () => void };

/** A small picture, whole, in the middle of its container: a file of the app's, or one that came within a message. */
export function StillPicture({ uri, onFailure }: StillPictureProps) {
  if (!uri.startsWith('data:')) return <LocalPicture uri={uri} resizeMode="contain" onFailure={onFailure} />;
  return <FillingPicture uri={uri} resizeMode="contain" onError={onFailure} />;
}
