/*
 * Tests the fence's decisions without a client, a server or an engine: each fence is built over a
 * function that returns a hand-made status. The tables cover what may leave and what may come in;
 * the last two tests follow a blocked placeholder that a server releases. A check either resolves,
 * throws `LegacyWriteBlockedError`, or throws a code for arguments or a status that make no sense,
 * and the tests keep these three apart.
 */
import { expect, test, vi } from 'vitest';
import type { LegacyWriteContext } from './legacy-write-context';
import { createLegacyWriteFence, LegacyWriteBlockedError } from './legacy-write-fence';

const key = (digit: string) => digit.repeat(64);
const id = (digit: string) => digit.repeat(32);
const [owner, friend, other] = [key('1'), key('2'), key('3')];
const instance = id('9');

const open = { owner, instance, revision: 4, ready: true, fences: [], upgradedPeers: [], authorities: [] };
/**
 * A pair's key has exactly four pieces: `p`, two accounts and an epoch. The fence takes the
 * accounts other than the owner as secure contacts, here only `friend`.
 */
const pairFence = { ...open, fences: [{ contextKey: `p:${owner}:${friend}:${id('a')}` }] };
/**
 * A group's key names no members, so it blocks the group itself but no contact who may be in it.
 */
const groupFence = { ...open, fences: [{ contextKey: `g:${id('7')}` }] };
/**
 * Meets every condition of an unused recovery: revision 0, not ready, blocked, no device and only
 * empty lists. Changing one of these makes it an ordinary blocked profile that can't be staged
 * for.
 */
const placeholder = { ...open, revision: 0, ready: false, legacyBlocked: true, unusedRecovery: true };

const peer = (peer: string): LegacyWriteContext => ({ kind: 'peer', peer });
/**
 * Without further arguments the recipients are an empty list, which means nobody; only a missing
 * list, as in `everybody`, means that they are unknown.
 */
const group = (digit: string, ...recipients: string[]) => ({ kind: 'group', groupId: id(digit), recipients }) as const;
const audience = (...recipients: string[]): LegacyWriteContext => ({ kind: 'audience', recipients });
const everybody: LegacyWriteContext = { kind: 'audience' };

// The last column is the expected failure: none when the write may pass, `blocked` for the fence's
// own error, anything else for the text of the code. The row with 1001 recipients is one above the
// limit.
test.each<[string, unknown, LegacyWriteContext, string?]>([
  ['no secure state', null, everybody],
  ['no secure chat', open, everybody],
  ['a contact with a secure chat', pairFence, peer(friend), 'blocked'],
  ['a contact without one', pairFence, peer(other)],
  ['the own key inside the fence of a pair', pairFence, peer(owner)],
  ['an upgraded contact', { ...open, upgradedPeers: [friend] }, peer(friend), 'blocked'],
  ['a contact whose devices are trusted', { ...open, authorities: [{ peer: friend }] }, peer(friend), 'blocked'],
  ['a contact beside a secure group', groupFence, peer(friend)],
  ['a secure group', groupFence, group('7', other), 'blocked'],
  ['another group', groupFence, group('8', other)],
  ['a group with a fenced member', pairFence, group('8', other, friend), 'blocked'],
  ['the owner among the recipients', { ...open, upgradedPeers: [owner] }, audience(owner, other)],
  ['nobody knows whom, beside any fence', groupFence, everybody, 'blocked'],
  ['a blocked profile', { ...open, legacyBlocked: true }, peer(other), 'blocked'],
  ['a device to be verified', { ...open, requiresVerification: true }, peer(other), 'blocked'],
  ['an unused placeholder that nobody releases', placeholder, peer(other), 'blocked'],
  ['too many recipients', open, audience(...Array(1001).fill(other)), 'INVALID_LEGACY_AUDIENCE'],
  ['no key', open, peer('x'), 'INVALID_LEGACY_PEER'],
  ['the status of somebody else', { ...open, owner: other }, everybody, 'INVALID_SECURE_STATUS'],
  ['no status at all', undefined, everybody, 'INVALID_SECURE_STATUS'],
  ['no instance', { ...open, instance: '' }, everybody, 'INVALID_SECURE_STATUS'],
  ['a damaged fence', { ...open, fences: [{ contextKey: `p:${owner}` }] }, peer(other), 'INVALID_SECURE_STATUS'],
  ['a missing list', { ...open, upgradedPeers: undefined }, peer(other), 'INVALID_SECURE_STATUS'],
])('a write towards %s', async (_name, status, context, failure) => {
  // Only the reader is given, so the switch is off and no recovery is ever allowed. That is why
  // the placeholder stays blocked in this table.
  const check = createLegacyWriteFence(async () => status).assertLegacyWrite(owner, context);
  if (!failure) await check;
  else if (failure === 'blocked') await expect(check).rejects.toThrow(LegacyWriteBlockedError);
  else await expect(check).rejects.toThrow(failure);
});

test('the switch of the build blocks everything that is sent', async () => {
  // A null status would let this write pass, so the block can only come from the switch.
  const { assertLegacyWrite } = createLegacyWriteFence(async () => null, true);
  await expect(assertLegacyWrite(owner, everybody)).rejects.toThrow(LegacyWriteBlockedError);
});

// The two outcomes are for the friend's own message and for one in group 7. A known authority
// blocks writes to the friend but not what comes from them, and a secure chat with one member
// doesn't close the group.
test.each<[string, unknown, 'comes in' | 'blocked', 'comes in' | 'blocked']>([
  ['nobody has a secure chat', open, 'comes in', 'comes in'],
  ['the friend has one', pairFence, 'blocked', 'comes in'],
  ['the friend had one', { ...open, upgradedPeers: [friend] }, 'blocked', 'comes in'],
  ['the friend is known from another group', { ...open, authorities: [{ peer: friend }] }, 'comes in', 'comes in'],
  ['the group is secure', groupFence, 'comes in', 'blocked'],
  ['the profile is blocked', { ...open, legacyBlocked: true }, 'blocked', 'blocked'],
])('what a friend and a group have sent, when %s', async (_name, status, ofFriend, ofGroup) => {
  // The switch is on here to show that it stops only what leaves: messages still come in.
  const fence = createLegacyWriteFence(async () => status, true);
  // Any other error gives `false`, which equals neither expected word, so a wrong failure can't
  // pass for a block.
  const outcomeOf = (check: Promise<unknown>) =>
    check.then(
      () => 'comes in',
      failure => failure instanceof LegacyWriteBlockedError && 'blocked',
    );
  expect(await outcomeOf(fence.assertLegacyReception(owner, { kind: 'peer', peer: friend }))).toBe(ofFriend);
  const ofMembers = group('7', friend, other);
  // Runs both steps, the preparation and the check it gives back; a block in either one counts.
  expect(await outcomeOf(fence.prepareLegacyGroupArchive(owner, ofMembers).then(check => check(ofMembers)))).toBe(
    ofGroup,
  );
});

test('a server can release an unused placeholder, and what stays on the device needs no server', async () => {
  const allow = vi.fn().mockResolvedValue(true);
  const fence = createLegacyWriteFence(async () => placeholder, false, allow);
  // Staging looks only at the status itself, which is why `allow` must still be uncalled after
  // both checks.
  await fence.assertLegacyStaging(owner, { kind: 'peer', peer: friend });
  await fence.assertLegacyStaging(owner, group('8'));
  expect(allow).not.toHaveBeenCalled();
  await fence.assertLegacyWrite(owner, peer(friend), 'https://rivu.test');
  expect(allow).toHaveBeenCalledWith(owner, placeholder, 'https://rivu.test');
  // An unreachable server isn't a verdict: its error comes through unchanged instead of turning
  // into a block.
  allow.mockRejectedValue(new Error('offline'));
  await expect(fence.assertLegacyWrite(owner, peer(friend))).rejects.toThrow('offline');
});

test('archived group messages are checked again without asking, for the state that was released', async () => {
  // Both variables are read anew on each check, so assigning to them later changes what the
  // prepared check sees.
  let status = placeholder;
  let origin = 'https://rivu.test';
  const allow = vi.fn().mockResolvedValue(true);
  const fence = createLegacyWriteFence(
    async () => status,
    false,
    allow,
    async () => origin,
  );
  const recheck = await fence.prepareLegacyGroupArchive(owner, group('8'));
  // The recipients may differ from those of the preparation; only the group must be the same. The
  // server isn't asked a second time.
  await recheck(group('8', friend));
  expect(allow).toHaveBeenCalledTimes(1);

  await expect(recheck(group('7'))).rejects.toThrow(LegacyWriteBlockedError);
  // This is still an unused placeholder, but not the instance that was released, so the earlier
  // answer doesn't hold for it.
  status = { ...placeholder, instance: id('8') };
  await expect(recheck(group('8'))).rejects.toThrow(LegacyWriteBlockedError);
  // The released status is put back so that the changed server alone causes the last refusal.
  status = placeholder;
  origin = 'https://other.test';
  await expect(recheck(group('8'))).rejects.toThrow(LegacyWriteBlockedError);
});
