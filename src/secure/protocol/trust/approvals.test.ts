/*
 * Issues approvals from cards, genesis records and admissions that fixture devices sign, and
 * checks what each approval then allows. A test shows the accepted case first and then hands
 * `refused` a list of attempts, most of them one change away from it. The devices, rooms and
 * checkpoints below are shared by the tests, so variants are made by spreading into new objects.
 * Spreading an approval is itself such an attempt: the copy has equal fields but was never issued.
 */
import { describe, expect, test } from 'vitest';
import type { SecureChatContext, SecurePolicyCheckpoint } from '@/native/secure-engine/records';
import { approveSecureAdmission } from './admission-approval';
import { secureConversationId } from './chat-context';
import {
  approveDevice,
  approveSecureDeviceFingerprint,
  approveSecurePinnedDevice,
  type SecureDeviceApproval,
} from './device-approval';
import { secureDeviceFingerprint } from './device-card';
import {
  approveAutomaticReceivedSecureGenesis,
  approveAutomaticSecureGenesis,
  approveReceivedSecureGenesis,
  approveSecureGenesis,
  assertTrustedSecureGenesis,
  verifySecureGenesis,
} from './genesis-approval';
import {
  approveSecureGroupLifecycle,
  assertTrustedSecureGroupLifecycle,
  rebaseSecureGroupLifecycleApproval,
  type SecureGroupChange,
} from './group-lifecycle';
import { secureInitialTrust } from './initial-trust';
import { approveSecureMembership, assertTrustedSecureMembership, rebaseSecureMembershipApproval } from './membership';
import { NOW, policyOf, TestDevice } from './trusted-device.fixture';

const REFUSED = 'Не удалось подтвердить защиту переписки. Данные сохранены.';
const instance = 'f'.repeat(32);
const otherInstance = 'e'.repeat(32);
/**
 * The accounts are '1', '2' and '3' repeated 64 times, so Anna sorts before Boris and `chat` below
 * already has the order that the parsed context gives.
 */
const [anna, boris, clara] = [1, 2, 3].map(number => new TestDevice(String(number).repeat(64), number)) as [
  TestDevice,
  TestDevice,
  TestDevice,
];
/**
 * The account of `boris` with another device, which tells checks on the device apart from checks
 * on the account.
 */
const borisTablet = new TestDevice(boris.account, 4);
const chat = { kind: 'peer', accounts: [anna.account, boris.account], pairEpoch: 'a'.repeat(32) } as const;
const groupId = 'b'.repeat(32);
const group: SecureChatContext = { kind: 'group', groupId };
const chatRoom = secureConversationId(chat);
const groupRoom = secureConversationId(group);

/**
 * The fingerprint is taken from the same card, so the comparison succeeds and the method becomes
 * 'fingerprint'.
 */
function compared(device: TestDevice): SecureDeviceApproval {
  return approveSecureDeviceFingerprint(device.card(), secureDeviceFingerprint(device.card()), instance, NOW);
}

/**
 * Status fields under which the engine knows exactly one device of the contact.
 */
const pinning = (device: TestDevice) => ({
  authorities: [{ peer: device.account, pins: [device.member] }],
});

/**
 * Goes straight to `approveDevice`, which leaves checking the card to its caller. The
 * one-character nonce is repeated to 32 and becomes the challenge.
 */
const answered = (device: TestDevice, nonce: string) =>
  approveDevice(device.card(), instance, NOW, 'continuity', nonce.repeat(32));

/**
 * Each attempt is a function, so it throws inside its own `expect` and the ones after it still
 * run.
 */
function refused(...attempts: (() => unknown)[]): void {
  for (const attempt of attempts) expect(attempt).toThrow(REFUSED);
}

describe('devices', () => {
  test('a fingerprint is approved when it is the one of the card', () => {
    const fingerprint = secureDeviceFingerprint(boris.card());
    const approval = approveSecureDeviceFingerprint(boris.card(), fingerprint, instance, NOW);
    expect(approval).toMatchObject({ peer: boris.account, method: 'fingerprint', fingerprint, challenge: '' });
    // The tablet shares the account but not the device, so its digest differs. The key package is
    // not part of the fingerprint: with 'ac' the comparison would still succeed, and it is the
    // card's signature that no longer holds. A week later the card has expired.
    refused(
      () => approveSecureDeviceFingerprint(borisTablet.card(), fingerprint, instance, NOW),
      () => approveSecureDeviceFingerprint({ ...boris.card(), keyPackage: 'ac' }, fingerprint, instance, NOW),
      () => approveSecureDeviceFingerprint(boris.card(), fingerprint, instance, NOW + 604_800_000),
    );
  });

  test('a device that the engine knows needs nobody', () => {
    const status = anna.status(pinning(boris));
    const approve = (device = boris, held = status, accountId = device.accountId) =>
      approveSecurePinnedDevice(device.card(), accountId, held, instance, NOW);
    expect(approve().method).toBe('pinned');
    // The tablet belongs to a pinned account but is not among its pins. After that come an account
    // id that is not the card's, three flags that each bar automatic use, and a status from
    // another installation.
    refused(
      () => approve(borisTablet),
      () => approve(boris, status, anna.accountId),
      () => approve(boris, { ...status, ready: false }),
      () => approve(boris, { ...status, legacyBlocked: true }),
      () => approve(boris, { ...status, requiresVerification: true }),
      () => approve(boris, { ...status, instance: otherInstance }),
    );
  });
});

describe('a room of the own', () => {
  const policy = policyOf(chatRoom, [anna, boris]);

  test('is created with devices that people have compared', () => {
    // `policy` overrides single fields of the two-member policy, so a case can change the revision
    // alone.
    const approve = (devices: SecureDeviceApproval[], changes: { policy?: object; creator?: string } = {}) =>
      approveSecureGenesis(
        chat,
        { ...policy, ...changes.policy },
        changes.creator ?? anna.member.device,
        devices,
        anna.member,
        instance,
      );
    const approval = approve([compared(boris)]);
    expect(secureInitialTrust(approval)).toMatchObject({ room: chatRoom, verification: 'fingerprint', challenges: [] });

    const signed = anna.genesis({ context: chat, policy });
    expect(verifySecureGenesis(signed, approval, instance)).toEqual(policy);
    const three = policyOf(chatRoom, [anna, boris, borisTablet]);
    // Boris's signature over a single zero byte is well formed but belongs to other bytes. Among
    // the approvals, two equal ones fail as surely as none, because each foreign device needs
    // exactly one; one for Clara, who is not in the policy, is refused as surplus. A third account
    // does not fit a peer chat even when compared, and an answered tablet is not accepted beside a
    // compared phone.
    refused(
      () => verifySecureGenesis(anna.genesis({ context: chat, policy: three }), approval, instance),
      () => verifySecureGenesis({ ...signed, signature: boris.sign(new Uint8Array(1)) }, approval, instance),
      () => verifySecureGenesis(signed, { ...approval }, instance),
      () => verifySecureGenesis(signed, approval, otherInstance),
      () => assertTrustedSecureGenesis(approval, { ...chat, pairEpoch: 'c'.repeat(32) }, instance),
      () => secureInitialTrust({ ...approval }),
      () => approve([]),
      () => approve([{ ...compared(boris) }]),
      () => approve([compared(borisTablet)]),
      () => approve([compared(boris), compared(boris)]),
      () => approve([compared(boris), compared(clara)]),
      () => approve([compared(boris)], { policy: { revision: 2 } }),
      () => approve([compared(boris)], { creator: boris.member.device }),
      () => approve([compared(boris), compared(clara)], { policy: policyOf(chatRoom, [anna, boris, clara]) }),
      () =>
        approve([compared(boris), answered(borisTablet, 'c')], {
          policy: policyOf(chatRoom, [anna, boris, borisTablet]),
        }),
    );
    // Issuing freezes nested arrays too, so `pop` throws the engine's own TypeError. That is why
    // no message is expected here.
    expect(() => approval.policy.members.pop()).toThrow();
  });

  test('is created by the device alone with those that it knows, and new contacts who have answered', () => {
    // Only Boris is pinned. Clara has no authority at all, which lets her answer count as the
    // first device of a new contact.
    const status = anna.status(pinning(boris));
    const members = policyOf(groupRoom, [anna, boris, clara]);
    const known = approveSecurePinnedDevice(boris.card(), boris.accountId, status, instance, NOW);
    const answer = answered(clara, 'd');
    const approve = (devices: SecureDeviceApproval[], held = status, people = members) =>
      approveAutomaticSecureGenesis(group, people, anna.member.device, devices, anna.member, held);
    // Only the answered device leaves a challenge; the pinned one contributes nothing to the list.
    expect(secureInitialTrust(approve([known, answer]))).toMatchObject({
      verification: 'automatic',
      challenges: [{ nonce: answer.challenge, peer: clara.account, device: clara.member.device }],
    });
    // The own device needs no approval, so a room with Anna alone is accepted with an empty list.
    expect(secureInitialTrust(approve([], status, policyOf(groupRoom, [anna])))).toMatchObject({ challenges: [] });
    // The key 'g:' is not the key of this group, which would end in the group id. The fence can
    // therefore match by its room only, and that must be enough.
    const fence = { contextKey: 'g:', room: groupRoom, anchorKind: 'genesis', anchorDigest: '1'.repeat(128) } as const;
    // A compared fingerprint is not one of the automatic methods. Pinning Clara instead of Boris
    // fails twice over: Boris is no longer known, and Clara's answer is no longer that of a new
    // contact. The last attempt gives a previous anchor to an approval made without people.
    refused(
      () => approve([known, compared(clara)]),
      () => approve([known, answer], anna.status()),
      () => approve([known, answer], anna.status(pinning(clara))),
      () => approve([known, answer], { ...status, fences: [fence] }),
      () => secureInitialTrust(approve([known, answer]), '1'.repeat(128)),
    );
  });
});

describe('an invitation', () => {
  // Boris founds the room here and Anna is the one who decides whether to follow.
  const policy = policyOf(chatRoom, [boris, anna]);
  const genesis = boris.genesis({ context: chat, policy });

  test('is followed when a trusted device of the contact founded the room', () => {
    const approval = approveReceivedSecureGenesis(genesis, chat, answered(boris, 'd'), anna.member, instance);
    expect(secureInitialTrust(approval)).toMatchObject({ anchorDigest: approval.digest, verification: 'continuity' });
    // The genesis and the kind of answer are the same as above; going through Anna's status is
    // what makes the verification 'automatic' instead of 'continuity'.
    const own = approveAutomaticReceivedSecureGenesis(genesis, chat, answered(boris, 'd'), anna.member, anna.status());
    expect(secureInitialTrust(own).verification).toBe('automatic');
    // Clara's room has only Clara and Boris in it, so Anna cannot follow even though she has
    // compared Clara's device.
    const stranger = clara.genesis({ context: group, policy: policyOf(groupRoom, [clara, boris]) });
    const follow = (invitation = genesis, context: SecureChatContext = chat, device = compared(boris)) =>
      approveReceivedSecureGenesis(invitation, context, device, anna.member, instance);
    // The tablet is a compared device of the right account, yet it did not found the room. The
    // last signature is genuine, but Clara made it for another genesis.
    refused(
      () => follow(genesis, chat, compared(borisTablet)),
      () => follow(genesis, group),
      () => follow(stranger, group, compared(clara)),
      () =>
        follow({
          ...genesis,
          signature: clara.genesis({ context: group, policy: policyOf(groupRoom, [clara]) }).signature,
        }),
    );
  });

  test('that takes the place of another is compared by people', () => {
    // `replaces` names the anchor of the room that this attempt supersedes.
    const attempt = { generation: 1, id: 'c'.repeat(32), replaces: '5'.repeat(128) };
    const again = boris.genesis({ context: chat, policy, attempt });
    // Boris's side of the comparison: approving the same policy and attempt yields the digest that
    // Anna then supplies as reviewed.
    const { digest } = approveSecureGenesis(
      chat,
      policy,
      boris.member.device,
      [compared(anna)],
      boris.member,
      instance,
      attempt,
    );
    const follow = (reviewed?: string) =>
      approveReceivedSecureGenesis(again, chat, compared(boris), anna.member, instance, reviewed);
    expect(secureInitialTrust(follow(digest), attempt.replaces).previousAnchorDigest).toBe(attempt.replaces);
    // The second attempt swaps the first digit, '0' for 1 and anything else for 0, so the digest
    // stays valid hex and is certain to differ. An anchor other than the replaced one fails as
    // well, and a replacement is never followed automatically.
    refused(
      () => follow(),
      () => follow(`${digest[0] === '0' ? 1 : 0}${digest.slice(1)}`),
      () => secureInitialTrust(follow(digest), '6'.repeat(128)),
      () => approveAutomaticReceivedSecureGenesis(again, chat, answered(boris, 'd'), anna.member, anna.status()),
    );
  });

  test('into a room that is under way', () => {
    const admission = boris.admission({
      context: group,
      policy: policyOf(groupRoom, [boris, anna], 2),
      previousEpoch: 1,
      previousTranscript: '1'.repeat(64),
      previousPolicy: '2'.repeat(64),
    });
    const previous = '5'.repeat(128);
    // Changes are laid over the finished admission without signing it again.
    const follow = (invitation: object, anchor?: string, device = compared(boris)) =>
      approveSecureAdmission({ ...admission, ...invitation }, group, device, anna.member, instance, anchor);
    expect(secureInitialTrust(follow({}))).toMatchObject({ anchorKind: 'admission', room: groupRoom });
    expect(secureInitialTrust(follow({}, previous), previous).previousAnchorDigest).toBe(previous);
    // The previous anchor has to be given both when approving and when deriving the trust; either
    // one alone fails. An answered device cannot stand behind a previous anchor. An admission
    // approval has all the fields of a genesis approval but does not pass for one.
    refused(
      () => secureInitialTrust(follow({}, previous)),
      () => secureInitialTrust(follow({}), previous),
      () => follow({}, previous, answered(boris, 'd')),
      () => follow({ previousEpoch: 2 }),
      () => follow({ more: 1 }),
      () => assertTrustedSecureGenesis(follow({}), group, instance),
    );
  });
});

/**
 * The starting point for both tests below: revision 4 at epoch 7.
 */
const held: SecurePolicyCheckpoint = {
  policy: { ...policyOf(groupRoom, [anna, boris]), revision: 4 },
  epoch: 7,
  transcript: '1'.repeat(64),
  policyDigest: '2'.repeat(64),
};
/**
 * One epoch on with the policy untouched, which is the case that an approval can be rebased to.
 */
const later = { ...held, epoch: 8, transcript: '3'.repeat(64) };
/**
 * Still epoch 7 but with another transcript, so it is a different history and not a later state.
 */
const elsewhere = { ...held, transcript: '3'.repeat(64) };
/**
 * Later as well, but the policy has already moved to revision 5, the number that the pending
 * change would take.
 */
const changed = { ...later, policy: { ...held.policy, revision: 5 } };

test('an administrator changes members in the room that was looked at', () => {
  // Revision 5 is the direct successor of the 4 in `held`.
  const next = (...devices: TestDevice[]) => policyOf(groupRoom, devices, 5);
  // The base is a policy with Anna alone, so an empty change removes Boris, and a partial one
  // replaces single fields.
  const approve = (policy: object, devices: SecureDeviceApproval[] = [], actor = anna) =>
    approveSecureMembership(held, { ...next(anna), ...policy }, devices, actor.member, instance);
  const removal = approve({});
  expect(assertTrustedSecureMembership(removal, held, instance)).toEqual(next(anna));
  expect(approve(next(anna, boris, clara), [compared(clara)]).policy.members).toHaveLength(3);

  // A checkpoint with equal content returns the same approval: checkpoints are compared by value,
  // approvals by identity.
  expect(rebaseSecureMembershipApproval(removal, structuredClone(held), instance)).toBe(removal);
  // The policy stays at revision 5 because the epoch moved from 7 to 8 while the room's policy
  // remained at 4.
  const rebased = rebaseSecureMembershipApproval(removal, later, instance);
  expect(assertTrustedSecureMembership(rebased, later, instance)).toEqual(next(anna));

  // Boris's device id with the tablet's key, which would replace a key under a name that is
  // already trusted.
  const rekeyed = { ...boris.member, signatureKey: borisTablet.member.signatureKey };
  // An approval holds only for its own checkpoint, and rebasing does not go back from epoch 8 to
  // 7. Swapping Boris for Clara in one step is refused, and so is a policy that leaves the members
  // as they are. Revision 6 would skip 5. Clara needs a compared fingerprint, not just an answer,
  // and Boris is no administrator.
  refused(
    () => assertTrustedSecureMembership(removal, later, instance),
    () => assertTrustedSecureMembership({ ...removal }, held, instance),
    () => assertTrustedSecureMembership(removal, held, otherInstance),
    () => rebaseSecureMembershipApproval(removal, elsewhere, instance),
    () => rebaseSecureMembershipApproval(removal, changed, instance),
    () => rebaseSecureMembershipApproval(rebased, held, instance),
    () => approve(next(anna, clara), [compared(clara)]),
    () => approve(next(anna, boris)),
    () => approve({ members: [anna.member, rekeyed] }),
    () => approve({ revision: 6 }),
    () => approve(next(anna, boris, clara)),
    () => approve(next(anna, boris, clara), [answered(clara, 'd')]),
    () => approve(next(boris), [], boris),
  );
});

test('members give roles, leave, and close the group that was looked at', () => {
  // Identifies the change itself and survives a rebase, as the expectation on `rebased` shows.
  const id = 'c'.repeat(32);
  const approve = (change: SecureGroupChange, actor = anna, checkpoint = held, inGroup = groupId) =>
    approveSecureGroupLifecycle(inGroup, id, change, checkpoint, actor.member, instance);
  const promote = { action: 'role', target: boris.account, role: 'admin' } as const;
  const promotion = approve(promote);
  expect(promotion.policy).toMatchObject({ administrators: [anna.member.device, boris.member.device], revision: 5 });
  // Here the check returns the approval itself, whereas the one for membership returns the policy.
  expect(assertTrustedSecureGroupLifecycle(promotion, held, anna.member, instance)).toBe(promotion);
  const rebased = rebaseSecureGroupLifecycleApproval(promotion, later, anna.member, instance);
  expect(rebased).toMatchObject({ id, previous: later, policy: promotion.policy });

  // Leaving proposes no new policy, so target, role and policy are all null.
  const leaving = approve({ action: 'leave' }, boris);
  expect(leaving).toMatchObject({ target: null, role: null, policy: null });
  // Only Boris's two devices are left and the phone is the administrator, yet the tablet may close
  // the group. The policy is spread into a new object, so the assignment below does not reach
  // `held`.
  const alone = { ...held, policy: { ...held.policy, members: [boris.member, borisTablet.member] } };
  alone.policy.administrators = [boris.member.device];
  expect(approve({ action: 'close' }, borisTablet, alone).action).toBe('close');

  // A departure cannot be carried over to a later checkpoint, unlike a role. The group id of 'd'
  // leads to another room than the checkpoint's. Making Boris a member changes nothing, since he
  // is one already, and demoting Anna would leave no administrator. Boris may neither promote nor
  // close while Anna administers, and Clara cannot leave a group that she is not in.
  refused(
    () => assertTrustedSecureGroupLifecycle(promotion, later, anna.member, instance),
    () => assertTrustedSecureGroupLifecycle(promotion, held, boris.member, instance),
    () => assertTrustedSecureGroupLifecycle({ ...promotion }, held, anna.member, instance),
    () => rebaseSecureGroupLifecycleApproval(leaving, later, boris.member, instance),
    () => rebaseSecureGroupLifecycleApproval(promotion, changed, anna.member, instance),
    () => approve(promote, anna, held, 'd'.repeat(32)),
    () => approve(promote, boris),
    () => approve({ ...promote, role: 'member' }),
    () => approve({ ...promote, target: anna.account, role: 'member' }),
    () => approve({ action: 'close' }, boris),
    () => approve({ action: 'leave' }, clara),
  );
});
