import { bytesToHex, concatBytes, hexToBytes } from '@noble/ciphers/utils.js';
import { defaultClientConfig } from 'ts-mls/clientConfig.js';
import {
  addHistoricalReceiverData,
  type ClientState,
  createGroup,
  decodeGroupState,
  decodeGroupStateWithoutTree,
  encodeGroupState,
  encodeGroupStateWithoutTree,
} from 'ts-mls/clientState.js';
import { decodeVarLenData } from 'ts-mls/codec/variableLength.js';
import { createCommit } from 'ts-mls/createCommit.js';
import { createApplicationMessage } from 'ts-mls/createMessage.js';
import type { CiphersuiteImpl } from 'ts-mls/crypto/ciphersuite.js';
import { encryptWithLabel, type Hpke } from 'ts-mls/crypto/hpke.js';
import type { Extension } from 'ts-mls/extension.js';
import { decodeGroupContext, encodeGroupContext } from 'ts-mls/groupContext.js';
import {
  generateKeyPackageWithKey,
  type KeyPackage,
  makeKeyPackageRef,
  type PrivateKeyPackage,
} from 'ts-mls/keyPackage.js';
import { defaultLifetime } from 'ts-mls/lifetime.js';
import { decodeMlsMessage, encodeMlsMessage, type MlsMessageContent } from 'ts-mls/message.js';
import type { Proposal } from 'ts-mls/proposal.js';
import { decodeRatchetTree, encodeRatchetTree, type RatchetTree } from 'ts-mls/ratchetTree.js';
import { consumeRatchet } from 'ts-mls/secretTree.js';
import { leafToNodeIndex, toLeafIndex } from 'ts-mls/treemath.js';
import type { Welcome } from 'ts-mls/welcome.js';
import { openWelcome } from './joining';
import { isSameMember, isSamePolicy, readPolicy } from './policies';
import type { SecureMember, SecurePolicy } from './records';
import type { Draft, Kind, Tools } from './state';

/** The policy stands in the group itself: whoever belongs to it agrees on it. */
const POLICY = 0xf3a1;
const ACCOUNT = 32;

const clientConfig = {
  ...defaultClientConfig,
  // The relay keeps one order: only messages that were given up leave gaps. Past epochs are forgotten by `withoutPast`.
  keyRetentionConfig: { retainKeysForGenerations: 32, maximumForwardRatchetSteps: 1000, retainKeysForEpochs: 1000 },
};

const trees: Kind<RatchetTree> = {
  name: 'tree',
  encode: encodeRatchetTree,
  decode: bytes => decodeRatchetTree(bytes, 0)![0],
};

/** Without the tree: it is the largest part by far, and no message changes it. */
const groups: Kind<ClientState> = {
  name: 'group',
  encode: encodeGroupStateWithoutTree,
  async decode(bytes, draft, room) {
    const tree = await draft.get(trees, room);
    return { ...decodeGroupStateWithoutTree(tree!)(bytes, 0)![0], clientConfig };
  },
};

/** What an own commit leads to. */
export const nextGroups: Kind<ClientState> = {
  name: 'next-group',
  encode: encodeGroupState,
  decode: bytes => ({ ...decodeGroupState(bytes, 0)![0], clientConfig }),
};

export function groupOf(draft: Draft, room: string): Promise<ClientState | undefined> {
  return draft.get(groups, room);
}

export async function keepGroup(draft: Draft, room: string, group: ClientState): Promise<void> {
  if ((await groupOf(draft, room))?.ratchetTree !== group.ratchetTree) draft.put(trees, room, group.ratchetTree);
  draft.put(groups, room, group);
}

export function dropGroup(draft: Draft, room: string): void {
  draft.remove(groups, room);
  draft.remove(trees, room);
}

/** `secret` opens an invitation that was sealed for the package, which it names by `reference`. */
export type OwnKeyPackage = { publicPackage: KeyPackage; secret: PrivateKeyPackage; reference: string };

export async function makeKeyPackage(
  { suite }: Tools,
  { account, device, signatureKey }: SecureMember,
  signKey: string,
): Promise<OwnKeyPackage> {
  const { publicPackage, privatePackage: secret } = await generateKeyPackageWithKey(
    { credentialType: 'basic', identity: concatBytes(hexToBytes(account), hexToBytes(device)) },
    {
      versions: ['mls10'],
      ciphersuites: [suite.name],
      extensions: [POLICY],
      proposals: [],
      credentials: ['basic'],
    },
    // The signed record around it says when it is good. The library would go by the clock of whoever uses it.
    defaultLifetime,
    [],
    { signKey: hexToBytes(signKey), publicKey: hexToBytes(signatureKey) },
    suite,
  );
  return { publicPackage, secret, reference: bytesToHex(await makeKeyPackageRef(publicPackage, suite.hash)) };
}

export async function foundGroup(tools: Tools, policy: SecurePolicy, own: OwnKeyPackage, others: KeyPackage[]) {
  const id = hexToBytes(policy.conversation);
  const extensions = [policyExtension(policy)];
  const group = await createGroup(id, own.publicPackage, own.secret, extensions, tools.suite, clientConfig);
  return changeGroup(tools, group, policy, others);
}

/**
 * A commit to `policy`: takes out whom it doesn't name, and lets those of `packages` in. `group` is the same epoch, in which
 * the key of the commit is used up; `next` the one that begins when the relay has taken it.
 */
export async function changeGroup(
  { suite }: Tools,
  group: ClientState,
  policy: SecurePolicy,
  packages: KeyPackage[] = [],
) {
  const removed = leavesOf(group.ratchetTree).filter(
    ({ member }) => !policy.members.some(one => isSameMember(one, member)),
  );
  const extraProposals: Proposal[] = [
    ...packages.map(keyPackage => ({ proposalType: 'add', add: { keyPackage } }) as const),
    ...removed.map(({ leaf }) => ({ proposalType: 'remove', remove: { removed: leaf } }) as const),
  ];
  const held = groupPolicy(group);
  const extensions = [policyExtension(policy)];
  if (!held || !isSamePolicy(held, policy)) {
    extraProposals.push({ proposalType: 'group_context_extensions', groupContextExtensions: { extensions } });
  }
  const { commit, newState, welcome } = await createCommit(
    { state: group, cipherSuite: sealingPathsUnder(extensions, suite) },
    { extraProposals, ratchetTreeExtension: true },
  );
  if (!hasMembers(newState.ratchetTree, policy)) throw new Error('SECURE_MEMBERS_MISMATCH');
  // The library leaves the commit's key in the group: another commit of this epoch would use it again.
  const own = leafToNodeIndex(toLeafIndex(group.privatePath.leafIndex));
  const { newTree } = await consumeRatchet(group.secretTree, own, 'commit', suite);
  return {
    group: { ...group, secretTree: newTree },
    next: newState,
    wire: encodeMlsMessage(commit),
    welcome: welcome && wireOf({ wireformat: 'mls_welcome', welcome }),
  };
}

/** The library seals the new keys of a commit under the extensions that it replaces, but opens them under the new ones. */
function sealingPathsUnder(extensions: Extension[], suite: CiphersuiteImpl): CiphersuiteImpl {
  const seal: Hpke['seal'] = (recipient, text, info, associated) => {
    const [label, end] = decodeVarLenData(info, 0)!;
    if (new TextDecoder().decode(label) !== 'MLS 1.0 UpdatePathNode') {
      return suite.hpke.seal(recipient, text, info, associated);
    }
    const [context] = decodeVarLenData(info, end)!;
    const replaced = encodeGroupContext({ ...decodeGroupContext(context, 0)![0], extensions });
    return encryptWithLabel(recipient, 'UpdatePathNode', replaced, text, suite.hpke);
  };
  return { ...suite, hpke: { ...suite.hpke, seal } };
}

/** The group that `welcome` leads into, and who sent it. */
export async function joinGroup({ suite }: Tools, welcome: Welcome, own: OwnKeyPackage) {
  const { group, inviter } = await openWelcome(suite, welcome, own);
  return { group: { ...group, clientConfig }, inviter: memberAt(group.ratchetTree, inviter) };
}

export async function sealMessage({ suite }: Tools, group: ClientState, content: Uint8Array) {
  const { newState, privateMessage } = await createApplicationMessage(group, content, suite);
  return { group: newState, wire: wireOf({ wireformat: 'mls_private_message', privateMessage }) };
}

/** An own commit was taken: what others wrote in this epoch before it may still come. */
export function withPast(next: ClientState, group: ClientState): ClientState {
  const [historicalReceiverData] = addHistoricalReceiverData(group);
  return { ...next, historicalReceiverData };
}

/** Nothing from before `epoch` comes any more. */
export function withoutPast(group: ClientState, epoch: number): ClientState {
  const { historicalReceiverData: past } = group;
  if (![...past.keys()].some(held => held < epoch)) return group;
  return { ...group, historicalReceiverData: new Map([...past].filter(([held]) => held >= epoch)) };
}

export function groupPolicy(group: ClientState): SecurePolicy | undefined {
  return policyOf(group.groupContext.extensions);
}

/** Only the policy may stand there, in its one form. */
export function policyOf(extensions: Extension[]): SecurePolicy | undefined {
  const [extension] = extensions;
  if (extensions.length !== 1 || extension?.extensionType !== POLICY) return undefined;
  const text = new TextDecoder().decode(extension.extensionData);
  try {
    const policy = readPolicy(JSON.parse(text));
    return policy && JSON.stringify(policy) === text ? policy : undefined;
  } catch {
    return undefined;
  }
}

function policyExtension(policy: SecurePolicy): Extension {
  return { extensionType: POLICY, extensionData: json(policy) };
}

/** The devices in the group are those of the policy, each with its own key. */
export function hasMembers(tree: RatchetTree, policy: SecurePolicy): boolean {
  const leaves = leavesOf(tree);
  return (
    leaves.length === policy.members.length &&
    policy.members.every(member => leaves.some(leaf => isSameMember(leaf.member, member)))
  );
}

function leavesOf(tree: RatchetTree): { leaf: number; member: SecureMember }[] {
  return tree.flatMap((node, index) => {
    const member = node?.nodeType === 'leaf' && memberAt(tree, index / 2);
    return member ? [{ leaf: index / 2, member }] : [];
  });
}

export function memberAt(tree: RatchetTree, leaf: number): SecureMember | undefined {
  const node = tree[2 * leaf];
  if (node?.nodeType !== 'leaf' || node.leaf.credential.credentialType !== 'basic') return undefined;
  const { identity } = node.leaf.credential;
  return {
    account: bytesToHex(identity.subarray(0, ACCOUNT)),
    device: bytesToHex(identity.subarray(ACCOUNT)),
    signatureKey: bytesToHex(node.leaf.signaturePublicKey),
  };
}

export function wireOf(content: MlsMessageContent): Uint8Array {
  return encodeMlsMessage({ version: 'mls10', ...content });
}

/** The first message of the protocol in `wire`, and how many bytes it takes. */
export function readWire(wire: Uint8Array): { message?: MlsMessageContent; length: number } {
  try {
    const [message, length] = decodeMlsMessage(wire, 0)!;
    return { message, length };
  } catch {
    return { length: 0 };
  }
}

function json(value: unknown): Uint8Array {
  return new TextEncoder().encode(JSON.stringify(value));
}
