/*
 * Opens an MLS welcome with the secret half of an own key package and builds the state of the
 * group it leads into, without storing anything. Each step unlocks the next: the init key opens
 * the group secrets, their joiner secret opens the group info, and that brings the tree and the
 * context. The state is put together only after the signature, the confirmation tag and the whole
 * tree have passed.
 */
import { equalBytes, hexToBytes } from '@noble/ciphers/utils.js';
import { defaultClientConfig } from 'ts-mls/clientConfig.js';
import { type ClientState, validateRatchetTree } from 'ts-mls/clientState.js';
import type { CiphersuiteImpl } from 'ts-mls/crypto/ciphersuite.js';
import type { GroupContext } from 'ts-mls/groupContext.js';
import {
  ratchetTreeFromExtension,
  verifyGroupInfoConfirmationTag,
  verifyGroupInfoSignature,
} from 'ts-mls/groupInfo.js';
import { deriveKeySchedule } from 'ts-mls/keySchedule.js';
import { verifyParentHashes } from 'ts-mls/parentHash.js';
import { pathToRoot } from 'ts-mls/pathSecrets.js';
import { mergePrivateKeyPaths, toPrivateKeyPath } from 'ts-mls/privateKeyPath.js';
import { findLeafIndex, type RatchetTree } from 'ts-mls/ratchetTree.js';
import { createSecretTree } from 'ts-mls/secretTree.js';
import { treeHashRoot } from 'ts-mls/treeHash.js';
import { directPath, leafToNodeIndex, leafWidth, toLeafIndex } from 'ts-mls/treemath.js';
import { firstCommonAncestor } from 'ts-mls/updatePath.js';
import { decryptGroupInfo, decryptGroupSecrets, type Welcome } from 'ts-mls/welcome.js';
import type { OwnKeyPackage } from './groups';

/**
 * The group that `welcome` leads into, and the leaf of who sent it. The library has a way in of its own, which refuses sound
 * trees: larger groups couldn't take in one device after the other.
 */
export async function openWelcome(
  suite: CiphersuiteImpl,
  welcome: Welcome,
  { publicPackage, secret, reference }: OwnKeyPackage,
): Promise<{ group: Omit<ClientState, 'clientConfig'>; inviter: number }> {
  const initKey = await suite.hpke.importPrivateKey(secret.initPrivateKey);
  const secrets = await decryptGroupSecrets(initKey, hexToBytes(reference), welcome, suite.hpke);
  // Also catches a welcome without secrets for this package: `undefined` isn't 0 either. Groups
  // that need pre-shared keys are refused.
  if (secrets?.psks.length !== 0) throw invalid();
  const noPsk = new Uint8Array(suite.kdf.size);
  const info = await decryptGroupInfo(welcome, secrets.joinerSecret, noPsk, suite);
  const tree = info && ratchetTreeFromExtension(info);
  if (!tree || info.groupContext.cipherSuite !== suite.name) throw invalid();
  const leaf = findLeafIndex(tree, publicPackage.leafNode);
  // Leaves stand at the even places of the tree: signer 3 is node 6.
  const signer = tree[2 * info.signer];
  if (
    leaf === undefined ||
    signer?.nodeType !== 'leaf' ||
    !(await verifyGroupInfoSignature(info, signer.leaf.signaturePublicKey, suite.signature)) ||
    !(await verifyGroupInfoConfirmationTag(info, secrets.joinerSecret, noPsk, suite)) ||
    !(await isSound(tree, info.groupContext, suite))
  ) {
    throw invalid();
  }
  const { groupContext, confirmationTag } = info;
  const [keySchedule, encryptionSecret] = await deriveKeySchedule(secrets.joinerSecret, noPsk, groupContext, suite.kdf);
  const own = { leafIndex: leaf, privateKeys: { [leafToNodeIndex(leaf)]: secret.hpkePrivateKey } };
  const shared = firstCommonAncestor(tree, leaf, toLeafIndex(info.signer));
  // The path secret belongs to the lowest node above both the newcomer and the signer, and yields
  // the keys from there up to the root. With four leaves, newcomer 3 and signer 2 meet at node 5,
  // so the keys of nodes 5 and 3 follow. Without a path secret the newcomer holds just its leaf
  // key.
  const path = secrets.pathSecret && (await pathToRoot(tree, shared, secrets.pathSecret, suite.kdf));
  const group = {
    groupContext,
    confirmationTag,
    keySchedule,
    ratchetTree: tree,
    secretTree: await createSecretTree(leafWidth(tree.length), encryptionSecret, suite.kdf),
    privatePath: path ? mergePrivateKeyPaths(await toPrivateKeyPath(path, leaf, suite), own) : own,
    signaturePrivateKey: secret.signaturePrivateKey,
    unappliedProposals: {},
    historicalReceiverData: new Map(),
    groupActiveState: { kind: 'active' },
  } as const;
  return { group, inviter: info.signer };
}

function invalid(): Error {
  return new Error('SECURE_INVITATION_INVALID');
}

/** Each leaf is signed by its device, and each node above was made by a device below it. */
async function isSound(tree: RatchetTree, context: GroupContext, suite: CiphersuiteImpl): Promise<boolean> {
  const { lifetimeConfig, authService } = defaultClientConfig;
  const leaves = tree.map(node => (node?.nodeType === 'leaf' ? node : undefined));
  // The library gets a copy with the parents blanked, so it needs the hash of that copy. The hash
  // in the context is compared with the full tree below, where the parents get their own checks.
  const leavesHash = await treeHashRoot(leaves, suite.hash);
  return (
    equalBytes(context.treeHash, await treeHashRoot(tree, suite.hash)) &&
    (await validateRatchetTree(leaves, context, lifetimeConfig, authService, leavesHash, suite)) === undefined &&
    tree.every(
      (node, index) => node?.nodeType !== 'parent' || hasSoundNewcomers(tree, index, node.parent.unmergedLeaves),
    ) &&
    (await verifyParentHashes(tree, suite.hash))
  );
}

/** Those that a node hasn't taken in yet are below it, and no node between them has. */
function hasSoundNewcomers(tree: RatchetTree, parent: number, newcomers: number[]): boolean {
  return newcomers.every(leaf => {
    if (tree[2 * leaf]?.nodeType !== 'leaf') return false;
    const path: number[] = directPath(leafToNodeIndex(toLeafIndex(leaf)), leafWidth(tree.length));
    // In a tree of four leaves, leaf 2 is node 4 with the path 5, 3. If node 3 lists it as
    // unmerged, node 5 must be blank or list it too. For a parent off the path `indexOf` gives -1
    // and the slice means nothing, but `includes` then refuses.
    const between = path.slice(0, path.indexOf(parent)).map(index => tree[index]);
    return (
      path.includes(parent) &&
      between.every(node => node?.nodeType !== 'parent' || node.parent.unmergedLeaves.includes(leaf))
    );
  });
}
