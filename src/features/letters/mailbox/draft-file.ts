import { useEffect, useState } from 'react';
import type { MailboxDraftAsset } from '@/model/letters/drafts/mailbox-draft';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';

export type ReadAsset = (asset: MailboxDraftAsset) => Promise<Uint8Array>;

type DraftFile = { uri?: string; hasFailed?: boolean };

/** A medium of a draft as a file that can be looked at or played. It lasts as long as it is wanted. */
export function useDraftFile(asset: MailboxDraftAsset, read: ReadAsset, isWanted: boolean): DraftFile {
  const [file, setFile] = useState<DraftFile>({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is stored under an id never changes
  useEffect(() => {
    if (!isWanted) return;
    const uri = newCacheFile(asset.name);
    let isCurrent = true;
    const remove = () => files.remove(uri).catch(() => {});
    const write = async () => {
      const bytes = await read(asset);
      if (!isCurrent) return;
      await files.write(uri, bytes);
      if (isCurrent) setFile({ uri });
      else await remove();
    };
    write().catch(() => {
      void remove();
      if (isCurrent) setFile({ hasFailed: true });
    });
    return () => {
      isCurrent = false;
      setFile({});
      void remove();
    };
  }, [asset.id, read, isWanted]);
  return file;
}
