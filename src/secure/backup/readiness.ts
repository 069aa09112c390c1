/*
 * Stops a full copy from being made while messages, shares, recovered sends or story drafts are
 * still unsettled. It asks first the share queue, then the secure engine and last the stored
 * ledgers, and throws at the first thing that is still waiting. Passing gives no value. The
 * archives themselves aren't proved whole here.
 */
import { isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { keyValueStore } from '@/platform/key-value-store';
import { storiesKey } from '../lifecycle/stories/records';
import { readySecureMessaging, type SecureMessagingBridge, secureMessaging } from '../protocol/engine/bridge';
import { inspectSecureDeliveryFailures } from '../protocol/journals/delivery-failures';
import { assertNativeShareDrained } from '../protocol/profile/share-queue';
import { parseSecureProtocolRecoveryIndex, secureProtocolRecoveryPrefix } from '../protocol/records/recovery-records';

/** What says whether something is still on its way: the device's own, unless a test hands in others. */
type ReadinessSources = {
  ready?(): Promise<void>;
  store?: Pick<SecureMessagingBridge, 'status' | 'pending' | 'recoveryArchive'>;
  share?(owner: string): Promise<void>;
  read?(key: string): Promise<string | null>;
};

/** Fails while a copy of the profile would miss something that only the secure engine or another app still has. */
export async function assertSecureBackupReady(
  identity: Identity,
  {
    ready = readySecureMessaging,
    store = secureMessaging,
    share = assertNativeShareDrained,
    read = key => keyValueStore.getItem(key),
  }: ReadinessSources = {},
): Promise<void> {
  const owner = identity.publicKey;
  await share(owner);
  await ready();
  // With no status or no instance the engine's queues are skipped, but the stored ledgers below
  // are still read.
  const instance = (await store.status(owner))?.instance;
  if (instance) {
    // With `true` the store gives what was received, without it what is to be sent. One waiting
    // entry in either is enough to stop.
    const queues = [await store.pending(owner, instance, true), await store.pending(owner, instance)];
    if (queues.some(queue => queue.length > 0)) {
      throw new Error(
        'Дождитесь сохранения входящих сообщений и отправки исходящих, затем повторите создание полной копии.',
      );
    }
    if ((await store.recoveryArchive(owner, instance)).length > 0) {
      throw new Error('Сначала сохраните архив восстановленных отправок, затем повторите создание полной копии.');
    }
  }
  const recovery = await read(`${secureProtocolRecoveryPrefix(owner)}:index`);
  // No index means that nothing was ever recovered, so null passes.
  if (recovery !== null) {
    const { rows } = parseSecureProtocolRecoveryIndex(decryptLocal(recovery, identity));
    if (!rows.every(row => row.ready)) {
      throw new Error('Архив восстановленных отправок ещё сохраняется. Полная копия не создана.');
    }
  }
  await inspectSecureDeliveryFailures(owner, identity, read);
  const drafts = await read(storiesKey(owner, 'drafts'));
  // Any draft stops the copy, even one whose row is ready.
  if (drafts !== null && hasDrafts(decryptLocal(drafts, identity))) {
    throw new Error('Опубликуйте или отмените сохранённые черновики историй, затем повторите создание полной копии.');
  }
}

function hasDrafts(index: unknown): boolean {
  const rows = isRecord(index) && index.v === 3 ? index.rows : undefined;
  // A damaged index throws instead of counting as empty, which would let a copy through with
  // drafts unnoticed. `expires` is only tested for being a whole number, not against the clock, so
  // a draft past its end still counts.
  if (!Array.isArray(rows) || !rows.every(row => isRecord(row) && Number.isSafeInteger(row.expires))) {
    throw new Error('Не удалось проверить черновики историй. Копия не создана.');
  }
  return rows.length > 0;
}
