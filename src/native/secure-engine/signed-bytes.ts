import type {
  SecureAdmission,
  SecureAttempt,
  SecureCancellation,
  SecureChatContext,
  SecureDeviceCard,
  SecureGenesis,
  SecureInvitationReplacement,
  SecureKeyPackage,
  SecureLifecycleReceipt,
} from './records';

/*
 * What devices sign, byte for byte. Plain JSON in the order given here: another order is another signature. Whoever checks a
 * record from outside looks at its form first.
 */

export function domainBytes(purpose: string, value: unknown): Uint8Array {
  return new TextEncoder().encode(`Rivu secure messaging v3\n${purpose}\n${JSON.stringify(value)}`);
}

export function deviceCardBytes(card: Omit<SecureDeviceCard, 'signature'>): Uint8Array {
  const { account, accountId, device, signatureKey, keyPackage, createdAt, expiresAt } = card;
  return domainBytes('device-card', [3, account, accountId, device, signatureKey, keyPackage, createdAt, expiresAt]);
}

export function keyPackageBytes(entry: Omit<SecureKeyPackage, 'signature'>): Uint8Array {
  const { account, accountId, device, signatureKey, id, keyPackage, createdAt, expiresAt } = entry;
  return domainBytes('key-package', [
    3,
    account,
    accountId,
    device,
    signatureKey,
    id,
    keyPackage,
    createdAt,
    expiresAt,
  ]);
}

export function genesisBytes(genesis: Omit<SecureGenesis, 'signature'>): Uint8Array {
  return domainBytes('genesis', [...anchorTuple(genesis), ...attemptTail(genesis.attempt)]);
}

export function admissionBytes(admission: Omit<SecureAdmission, 'signature'>): Uint8Array {
  const { previousEpoch, previousTranscript, previousPolicy, attempt } = admission;
  return domainBytes('admission', [
    ...anchorTuple(admission),
    previousEpoch,
    previousTranscript,
    previousPolicy,
    ...attemptTail(attempt),
  ]);
}

export function replacementBytes(replacement: Omit<SecureInvitationReplacement, 'signature'>): Uint8Array {
  const { conversation, account, device, id, oldAnchor, oldWireId, oldWireDigest, attempt, policyDigest } = replacement;
  const tuple = [3, conversation, account, device, id, oldAnchor, oldWireId, oldWireDigest];
  return domainBytes('invitation-replacement', [...tuple, ...attemptTail(attempt), policyDigest]);
}

export function cancellationBytes(cancellation: Omit<SecureCancellation, 'signature'>): Uint8Array {
  const { conversation, account, device, id, kind, oldWireId, oldWireDigest } = cancellation;
  return domainBytes('cancellation', [3, conversation, account, device, id, kind, oldWireId, oldWireDigest]);
}

export function lifecycleBytes(receipt: Omit<SecureLifecycleReceipt, 'signature'>): Uint8Array {
  const { id, action, actor, device, target, role, previous, policy, wireDigest } = receipt;
  return domainBytes('lifecycle', [3, id, action, actor, device, target, role, previous, policy, wireDigest]);
}

function anchorTuple({ context, policy, creator }: Pick<SecureGenesis, 'context' | 'policy' | 'creator'>): unknown[] {
  const members = policy.members.map(({ account, device, signatureKey }) => [account, device, signatureKey]);
  return [3, contextTuple(context), policy.conversation, policy.revision, members, policy.administrators, creator];
}

export function contextTuple(context: SecureChatContext): unknown[] {
  return context.kind === 'group' ? ['group', context.groupId] : ['peer', context.accounts, context.pairEpoch];
}

function attemptTail(attempt: SecureAttempt | undefined): unknown[] {
  return attempt ? [[attempt.generation, attempt.id, attempt.replaces]] : [];
}
