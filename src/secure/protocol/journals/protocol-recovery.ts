/*
 * Archives an engine's attempt record as one sealed blob with a row in a sealed index. Saving
 * checks the record against its own receipt and the size limit first, then has keepListed reserve
 * the row, write the blob and mark the row ready. A repeated save of the same attempt accepts what
 * is there if it has the same content and size.
 */
import type { SecureRecoveryArchiveRecord } from '@/native/secure-engine/records';
import {
  LARGEST_RECOVERY_RECORD,
  parseSecureProtocolRecoveryIndex,
  parseSecureRecoveryArchiveRecord,
  protocolRecoveryLimits,
  type SecureProtocolRecoveryIndex,
  secureProtocolRecoveryPrefix,
} from '../records/recovery-records';
import { secureWireDigest } from '../records/wire';
import { keepListed, type ListRules } from './listed-records';
import { isSameRecord, ProfileRecords, type RecordSources, recordDigest } from './profile-records';

export type SecureProtocolRecoveryArchive = {
  /** Keeps what the engine hands out of a message that was given up. The engine may forget it once this succeeds. */
  save(owner: string, record: SecureRecoveryArchiveRecord): Promise<void>;
};

const CHANGED = { profile: 'Профиль изменился.' };

const rules: ListRules<SecureProtocolRecoveryIndex['rows'][number]> = {
  ...protocolRecoveryLimits,
  parse: parseSecureProtocolRecoveryIndex,
  // Readiness is left out of the comparison, so an interrupted save and a finished one can both be
  // repeated.
  compare(listed, row) {
    if (listed.digest !== row.digest || listed.bytes !== row.bytes) {
      throw new Error('Архив попытки отправки изменился.');
    }
  },
  full: 'Архив попыток заполнен. Исходная очередь сохранена.',
  lost: 'Архив попытки отправки неполон.',
};

export function createSecureProtocolRecoveryArchive(sources: RecordSources): SecureProtocolRecoveryArchive {
  return {
    async save(owner, record) {
      const records = await ProfileRecords.open(owner, sources, CHANGED);
      const attempt = parseSecureRecoveryArchiveRecord(record, owner);
      // The receipt must speak of this very ciphertext, or the archive would pair it with the
      // wrong attempt.
      if ((await secureWireDigest(attempt.wire.wire)) !== attempt.receipt.oldWireDigest) {
        throw new Error('Архив попытки содержит другой шифротекст.');
      }
      const sealed = records.seal(attempt);
      // Checked before the listing, so an oversized record takes up no row.
      if (sealed.length > LARGEST_RECOVERY_RECORD) {
        throw new Error('Сохранённая попытка превышает размер архивной записи. Очередь не очищена.');
      }
      const prefix = secureProtocolRecoveryPrefix(owner);
      // Joining both ids keeps equal attempt ids of different instances apart.
      const id = `${attempt.receipt.instance}:${attempt.id}`;
      const row = { id, digest: await recordDigest(attempt), bytes: sealed.length };
      await keepListed(records, `${prefix}:index`, rules, row, async () => {
        const { held, length } = await records.keep(`${prefix}:record:${id}`, sealed);
        // An earlier blob may be returned instead of this one. Its length must match too, because
        // the reserved row already states the size.
        if (length !== sealed.length || !isSameRecord(held, attempt)) {
          throw new Error('Сохранённая попытка отправки содержит другие данные.');
        }
        return length;
      });
    },
  };
}
