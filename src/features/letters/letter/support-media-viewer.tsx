/*
 * Turns an open medium of a letter into the metadata that the full-screen viewer takes.
 */
import type { OpenMedium } from '@/chat/letters/letter-media';
import { partCount } from '@/core/formats/attachment-limits';
import { sentKind } from '@/model/letters/social-bundle';
import { NativeMediaViewer } from '@/screens/media/viewer/media-viewer';

type SupportMediaViewerProps = { item: OpenMedium; author: string; time: number; onClose: () => void };

/** A photo or film of a letter over everything else. */
export function SupportMediaViewer({ item, author, time, onClose }: SupportMediaViewerProps) {
  const { uri, name, mime, bytes, kind } = item;
  // The number of parts is worked out from the size in bytes, and the kind goes through sentKind
  // first.
  const meta = { name, mime, bytes, kind: sentKind(kind), parts: partCount(bytes), digest: '' };
  return <NativeMediaViewer celebration backSwipe {...{ uri, meta, author, time, onClose }} />;
}
