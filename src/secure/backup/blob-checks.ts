/*
 * Holds the opened content of one blob against the key it was stored under. The archive's name in
 * the key picks the check, and the names after the owner say which room, story, token or part the
 * content must be. A check gives nothing back and throws on a mismatch. What ties several blobs
 * together isn't looked at here, only what one blob can show by itself.
 */
import { isExactRecord, isHex, isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { secureArchiveKey } from '@/core/crypto/archive/archive-keys';
import { parseSecureChatCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseSecureMedia } from '@/core/formats/secure-media';
import { parseStoryReviewRecord } from '../lifecycle/recovery/story-review';
import { parseSecureRelayEntry, parseStagedRecord } from '../lifecycle/staged/records';
import { parseReceivedSecureStory } from '../lifecycle/stories/records';
import {
  parseLegacyArchiveDescriptor,
  parseLegacyArchiveManifest,
  parseLegacyArchivePart,
} from '../protocol/journals/legacy-archive-records';
import { parseLegacyRecoveryBody, parseLegacyRecoveryPart } from '../protocol/journals/legacy-inbox-review';
import { parseSecureRecoveryArchiveRecord } from '../protocol/records/recovery-records';
import { parseSecureStoryDraft } from '../protocol/records/stories';
import { demandWhole, readArchiveKey, whole } from './ledger-checks';

const LONGEST_REASON = 4096;
const LONGEST_OLD_STORY = 30_000;
/** What is read back was held against the clock when it came. */
const STORED = Number.POSITIVE_INFINITY;

/** Fails for a blob that isn't what its key says. */
export function inspectSecureArchiveBlob(key: string, value: unknown, owner: string): void {
  // Comes before the key is taken apart, because `readArchiveKey` cuts without checking and the
  // lookup below counts on a known name.
  demandWhole(secureArchiveKey(key, owner, 'blob'));
  const { name, rest } = readArchiveKey(key, owner);
  CHECKS[name]!(value, owner, rest.split(':'));
}

type Check = (value: unknown, owner: string, names: readonly string[]) => void;

const CHECKS: { readonly [archive: string]: Check } = {
  'secure-protocol-recovery'(value, owner, [, instance, id]) {
    // A key ending in `record:A:B` splits into three names; the first is skipped, and the receipt
    // must have instance A and the record id B.
    const record = parseSecureRecoveryArchiveRecord(value, owner);
    demandWhole(record.receipt.instance === instance && record.id === id);
  },

  'legacy-recovered'(value, owner, [kind, token = '', index]) {
    // What is neither source nor manifest is read as a part, whose place comes from the key as
    // text and is made a number.
    if (kind === 'source') parseLegacyArchiveDescriptor(value, owner);
    else if (kind === 'manifest') parseLegacyArchiveManifest(value, owner);
    else parseLegacyArchivePart(value, owner, token, Number(index));
  },

  'secure-staged': value => void whole(() => parseStagedRecord(value)),

  'secure-quarantine'(value, _owner, [id]) {
    demandWhole(isExactRecord(value, ['v', 'entry', 'reason', 'time']) && value.v === 3);
    demandWhole(isTextWithin(value.reason, 0, LONGEST_REASON) && isIntegerWithin(value.time, 0));
    // The name in the key is the queue id of the entry, not the id of the message in it.
    demandWhole(whole(() => parseSecureRelayEntry(value.entry)).queueId === id);
  },

  'secure-media-draft'(value, _owner, [room, id]) {
    demandWhole(isExactRecord(value, ['media', 'checkpoint']));
    const media = parseSecureMedia(value.media);
    const checkpoint = parseSecureChatCheckpoint(value.checkpoint);
    demandWhole(media.room === room && media.id === id);
    // The draft and its checkpoint must belong together: same room, and the sending device is the
    // checkpoint's.
    demandWhole(media.room === checkpoint.room && media.senderDevice === checkpoint.device);
  },

  'secure-stories'(value, owner, [lane, author = '', id = '']) {
    if (lane === 'received') {
      whole(() => parseReceivedSecureStory(value, owner, { author, id }));
      return;
    }
    const draft = parseSecureStoryDraft(value, STORED);
    // A draft is the owner's own story, so the author in the key must be the owner as well.
    demandWhole(draft.owner === owner && author === owner && draft.manifest.story.id === id);
  },

  'legacy-story-review'(value, _owner, [author = '', id = '']) {
    const { item } = whole(() => parseStoryReviewRecord(value, author, id));
    const { createdAt, expiresAt, nonce, ciphertext } = item;
    demandWhole(isIntegerWithin(createdAt, 0) && isIntegerWithin(expiresAt, 0) && isHex(nonce, 48));
    // The text has no fixed length, so its own length is passed to `isHex`, and only the digits
    // are tested. The range from 2 to 30,000 is tested before it.
    demandWhole(isTextWithin(ciphertext, 2, LONGEST_OLD_STORY) && isHex(ciphertext, ciphertext.length));
  },

  'legacy-inbox-review'(value, owner, [kind, , index]) {
    // The token in the middle isn't needed here; the inspector links parts to their payload by
    // digest.
    if (kind === 'payload') parseLegacyRecoveryBody(value, owner);
    else parseLegacyRecoveryPart(value, Number(index));
  },
};
