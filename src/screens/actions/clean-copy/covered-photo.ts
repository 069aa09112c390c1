import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { useMessenger } from '@/screens/shell/messenger-context';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import type { CleanCopyResult } from './session';

type CoveredPhoto = Pick<PickedFile, 'uri' | 'name' | 'mime' | 'size'> & Partial<PickedFile>;

/** A copy as a file that is to be sent, exactly as it was drawn. */
export function coveredPhoto(copy: CleanCopyResult): CoveredPhoto {
  const { uri, name, mime, bytes, width, height } = copy;
  return { uri, name, mime, size: bytes.length, width, height, originalPhoto: true, cleanCopy: copy };
}

/** Not during a call, nor out of sight: whoever comes back finds nothing private on the screen. */
export function useCleanCopyAllowed(): boolean {
  const isVisible = useAppVisible();
  const isFree = useMessenger(({ hub, chatCovered }) => !!hub && !hub.calls.isCalling && !chatCovered);
  return isVisible && isFree;
}
