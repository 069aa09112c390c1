/*
 * Watches how full the temporary cache is and lets the controller report it to the server, without
 * drawing anything. An effect holds the watch only while the server is online, no call is on, the
 * app is visible and no media viewer is open. Each change of usage goes to the controller, which
 * reads and writes its state through the io given here: sealed for the profile, and stored under a
 * key of its owner. The receipts in that state are published to the shell after loading and after
 * each save.
 */
import { useEffect } from 'react';
import { readAccount } from '@/account/vault/account-record';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { hex } from '@/core/crypto/codecs';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { language } from '@/core/i18n/language';
import { temporaryCacheUsage, watchTemporaryCacheUsage } from '@/core/storage/cache/temporary-cache';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { saveSharedContact } from '@/model/contacts/contact-list';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { publishCacheWarningReceipts } from '@/screens/shell/cache-warnings';
import { useHub } from '@/screens/shell/messenger-context';
import { useAppVisible, useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { openCacheWarnings } from './cache-warning-controller';
import { type CacheWarningState, parseCacheWarningState } from './cache-warning-rules';

/** Has the support write to people whose cache is nearly full, while they do nothing that this would disturb. */
export function CacheWarning(): null {
  const hub = useHub(hub => (hub?.server === 'online' && !hub.calls.isCalling ? hub : undefined));
  const isAppVisible = useAppVisible();
  const isViewerOpen = useMediaViewerVisible();
  const isFree = isAppVisible && !isViewerOpen;
  // The returned function ends the watch when one of the conditions fails; the next watch loads
  // the stored state again.
  useEffect(() => {
    const { publicKey, api } = hub ?? {};
    if (hub && publicKey && api && isFree) return watchCache(hub, publicKey, api);
  }, [hub, isFree]);
  return null;
}

function watchCache(hub: Messenger, owner: string, api: ServerClient): () => void {
  const key = `roda.temporary-cache-warning.v1:${owner}`;
  const profile = leaseProfile();
  // Asks for calls itself, since a step under way may go on before the effect is cleaned up.
  const isCurrent = () => !profile.signal.aborted && !hub.calls.isCalling;
  const publish = ({ receipts }: Pick<CacheWarningState, 'receipts'>) => {
    if (!profile.signal.aborted) publishCacheWarningReceipts(receipts);
  };
  const warnings = openCacheWarnings(owner, {
    language,
    isCurrent,
    // 16 bytes give the 32 hex digits that `parseCacheWarningState` demands of both ids.
    randomId: () => hex(randomBytes(16)),
    async load() {
      const identity = await profile.identity();
      const stored = await profile.wait(socialLetterStorage.get(key));
      const state = stored === null ? undefined : parseCacheWarningState(open(stored, identity), owner);
      // Published even when nothing valid was stored, so the shell gets an empty list then.
      publish(state ?? { receipts: [] });
      return state;
    },
    async save(state) {
      const sealed = encryptLocal(state, await profile.identity(), randomBytes);
      await profile.wait(socialLetterStorage.change(key, () => sealed));
      // Comes after the write: when that fails, no receipt is published that the next run wouldn't
      // find.
      publish(state);
    },
    send: (report, signal) => api.cacheWarning(report, signal),
    addSupport: peer => saveSharedContact(peer, () => isCurrent() && !hub.blocked.has(peer.publicKey)),
  });
  const look = () => warnings.update(temporaryCacheUsage());
  // The account may be read only after the watch has ended. Without this flag a watcher would
  // start then that nobody stops.
  let isOpen = true;
  let stop = () => {};
  // Somebody without an account has no support to write to them.
  readAccount().then(
    account => {
      if (!account || !isOpen) return;
      stop = watchTemporaryCacheUsage(look);
      // A cache that is already nearly full is looked at without waiting for its next change.
      look();
    },
    () => {},
  );
  return () => {
    isOpen = false;
    stop();
    warnings.close();
  };
}

/** What can't be read is made anew. */
function open(stored: string, identity: Parameters<typeof decryptLocal>[1]): unknown {
  try {
    return decryptLocal(stored, identity);
  } catch {
    return undefined;
  }
}
