/*
 * Holds one sound status draft and one sound manifest, and lays small changes over them to see
 * which the two parsers take and which they refuse. A value that passes must come back equal to
 * what went in; each refusal must carry the same Russian message. The clock is the fixed `now`,
 * handed to the parsers, so the outcome doesn't hang on the day of the run.
 */
import { expect, test } from 'vitest';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { secureContextKey, secureConversationId } from '../trust/chat-context';
import { parseSecureStoryDraft, parseSecureStoryManifest } from './stories';

const now = 1_800_000_000_000;
const [owner, other] = ['1'.repeat(64), '2'.repeat(64)] as const;
const id = '3'.repeat(32);
/**
 * `parts: 2` is the reason why the draft below needs exactly two nonces.
 */
const manifest = {
  story: { id, createdAt: now, expiresAt: now + 86_400_000 },
  meta: { name: 'a.jpg', mime: 'image/jpeg', bytes: 262_145, parts: 2, digest: other, kind: 'image' },
  key: other,
};

function viewer(peer: string, changes: object = {}) {
  // Accounts stand in string order, smaller first, whichever of them is the owner.
  const accounts = owner < peer ? ([owner, peer] as const) : ([peer, owner] as const);
  const context: SecureChatContext = { kind: 'peer', accounts, pairEpoch: id };
  // `changes` is spread last, so that a case can replace the room or the device of an otherwise
  // fitting checkpoint.
  const checkpoint = { room: secureConversationId(context), device: id, epoch: 1, policyDigest: owner, ...changes };
  return { peer, contextKey: secureContextKey(context), checkpoint };
}

const [anna, boris] = [viewer(other), viewer('4'.repeat(64))] as const;
const draft = { v: 3, owner, manifest, peers: [anna, boris], nonces: ['5'.repeat(48), '6'.repeat(48)] };

test.each<[object, boolean]>([
  [{}, true],
  [{ peers: [] }, true],
  [{ peers: Array(101).fill(anna) }, false],
  [{ peers: [anna, anna] }, false],
  [{ peers: [anna, viewer('4'.repeat(64), { device: '7'.repeat(32) })] }, false],
  [{ peers: [viewer(other, { room: owner })] }, false],
  [{ peers: [{ ...anna, contextKey: `p:${other}:${owner}:${id}` }] }, false],
  [{ peers: [{ ...anna, contextKey: `${anna.contextKey}:` }] }, false],
  [{ nonces: ['5'.repeat(48)] }, false],
  [{ nonces: ['5'.repeat(48), '5'.repeat(48)] }, false],
  [{ owner: other }, false],
  [{ more: 1 }, false],
])('a draft with %o', (changes, isSound) => {
  const value = { ...draft, ...changes };
  if (isSound) expect(parseSecureStoryDraft(value, now)).toEqual(value);
  else expect(() => parseSecureStoryDraft(value, now)).toThrow('Повреждённая защищённая история.');
});

test.each<[object, number]>([
  [manifest, now - 300_001],
  [{ ...manifest, meta: { ...manifest.meta, kind: 'file' } }, now],
  [{ ...manifest, meta: { ...manifest.meta, bytes: 0, parts: 1 } }, now],
  [{ ...manifest, key: '0'.repeat(64) }, now],
])('no status (%#)', (value, at) => {
  // The unchanged manifest passes at exactly 300,000 ms before its creation, while the first case
  // fails one millisecond earlier. This pins the limit from both sides.
  expect(parseSecureStoryManifest(manifest, now - 300_000)).toEqual(manifest);
  expect(() => parseSecureStoryManifest(value, at)).toThrow('Повреждённая защищённая история.');
});
