/*
 * Reads an attachment that is small enough and named or typed as a shortcut, and hands its web
 * address to the screen. The result is kept with its `uri`, so one that belongs to an earlier file
 * counts as not read yet.
 */
import { useEffect, useState } from 'react';
import type { Attachment } from '@/core/formats/attachment';
import { files } from '@/platform/files';
import { isWebShortcut, legacyWebShortcut, WEB_SHORTCUT_MAX_BYTES } from './web-shortcut';

/** The web address that a file holds, if it is a shortcut to one. */
export function useWebShortcut(
  uri: string | undefined,
  attachment: Attachment,
): { url: string | undefined; isReading: boolean } {
  const { kind, bytes } = attachment;
  const isCandidate = kind === 'file' && bytes > 0 && bytes <= WEB_SHORTCUT_MAX_BYTES && isWebShortcut(attachment);
  const [read, setRead] = useState<{ uri: string; url: string | undefined }>();
  useEffect(() => {
    if (!uri || !isCandidate) return;
    let isCurrent = true;
    const settle = (url?: string) => {
      if (isCurrent) setRead({ uri, url });
    };
    // A failed read settles without an address, so `isReading` ends either way.
    readShortcut(uri, attachment).then(settle, () => settle());
    return () => {
      isCurrent = false;
    };
  }, [uri, isCandidate, attachment]);
  const isRead = read?.uri === uri;
  return { url: isRead ? read?.url : undefined, isReading: isCandidate && !!uri && !isRead };
}

async function readShortcut(uri: string, attachment: Attachment): Promise<string | undefined> {
  // Asks for one byte more than the attachment declares, so longer content shows by its length and
  // is refused, not cut.
  const content = await files.read(uri, 0, attachment.bytes + 1);
  return content.length === attachment.bytes ? legacyWebShortcut(content, attachment) : undefined;
}
