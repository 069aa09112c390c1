/*
 * Asks the server for a contact of one group member and processes the answer as an account
 * invitation, checking the leased profile again after each wait.
 */
import { readContactCode } from '@/account/invitations/contact-code';
import { processAccountInvitations } from '@/account/invitations/invitation-progress';
import { wrongReply } from '@/basics/wrong-reply';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import type { GroupProfile } from './group-profile';

/** Makes a contact of somebody in a group. */
export async function connectGroupContact(
  { api, identity }: GroupHub,
  groupId: string,
  publicKey: string,
  profile: GroupProfile,
): Promise<void> {
  await profile.check();
  const reply = await api.groupRequest('/api/groups/contact', { groupId, publicKey });
  await profile.check();
  const item = readContactCode(reply);
  // An answer without a peer passes; one that names a peer must carry the key asked for.
  if (item.peer && item.peer.publicKey !== publicKey) throw wrongReply();
  await api.syncContactRemovals();
  await profile.check();
  await processAccountInvitations([item], { identity, shouldProcess: profile.isOpen });
  await profile.check();
}
