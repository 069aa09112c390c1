/*
 * Takes a phone through founding a room and through following an invitation into one. Both ways
 * read the phone's own device and instance from its status, gather device approvals, turn them
 * into an approval of the room and hand that to the coordinator. The status must not be null by
 * then. Approvals come from the listed cards alone, with no person comparing anything.
 */
import type { SecureChatContext, SecureMember } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import type { SecureStreamItem } from './coordinator/contracts';
import type { SecureConversationCoordinator } from './coordinator/coordinator';
import { readMetadata } from './coordinator/core';
import { approveSecureAdmission } from './trust/admission-approval';
import { secureConversationId } from './trust/chat-context';
import { approveSecureDeviceFingerprint } from './trust/device-approval';
import { secureDeviceFingerprint } from './trust/device-card';
import { approveReceivedSecureGenesis, approveSecureGenesis } from './trust/genesis-approval';

/** The secure chats of one phone. */
export type SecureDevice = {
  readonly coordinator: SecureConversationCoordinator;
  readonly relay: {
    devices(account: string): Promise<unknown>;
    stream(room: string, device: string, after: number): Promise<unknown>;
  };
  status(): Promise<SecureMessagingStatus | null>;
};

/** The devices of people as the server lists them, approved as if they had been compared. */
export async function approveDevices(device: SecureDevice, accounts: readonly string[]) {
  const replies = await Promise.all(accounts.map(account => device.relay.devices(account)));
  const cards = replies.flatMap(reply => (reply as { devices: never[] }).devices);
  const { instance } = (await device.status())!;
  // The fingerprint is computed from the same card that it approves, which stands in for the
  // comparison that people would make.
  const approvals = cards.map(card =>
    approveSecureDeviceFingerprint(card, secureDeviceFingerprint(card), instance, Date.now()),
  );
  return { cards, approvals };
}

export async function createSecureRoom(
  device: SecureDevice,
  context: SecureChatContext,
  others: readonly SecureMember[],
): Promise<string> {
  const { instance, device: own } = (await device.status())!;
  const conversation = secureConversationId(context);
  const { cards, approvals } = await approveDevices(
    device,
    others.map(({ account }) => account),
  );
  // The founder is the only administrator at first, and the policy starts at revision 1.
  const policy = { conversation, members: [own!, ...others], administrators: [own!.device], revision: 1 };
  const approval = approveSecureGenesis(context, policy, own!.device, approvals, own!, instance);
  await device.coordinator.create(approval, cards, Date.now());
  return conversation;
}

/** Follows the invitation to a room, if there is a new one. */
export async function joinSecureRoom(device: SecureDevice, context: SecureChatContext): Promise<void> {
  const room = secureConversationId(context);
  const { device: own, instance, cursors } = (await device.status())!;
  // Without a cursor for the room, reading starts at 0, before the first item.
  const after = cursors?.find(cursor => cursor.room === room)?.seq ?? 0;
  const { items } = (await device.relay.stream(room, own!.device, after)) as { items: SecureStreamItem[] };
  const welcome = items.find(({ kind }) => kind === 'welcome');
  // No invitation behind the cursor is an ordinary outcome: the call ends without joining and
  // without an error.
  if (!welcome) return;
  // An invitation carries a genesis or an admission, and this decides below which kind of approval
  // is made.
  const { genesis, admission } = readMetadata(welcome.metadata);
  const { approvals } = await approveDevices(device, [welcome.sender]);
  // The creator is looked for among the devices of the account that sent the invitation, so a
  // creator device of some other account isn't found here.
  const creator = approvals.find(approval => approval.device === (genesis ?? admission)!.creator)!;
  const approval = genesis
    ? approveReceivedSecureGenesis(genesis, context, creator, own!, instance)
    : approveSecureAdmission(admission!, context, creator, own!, instance);
  await device.coordinator.join(approval, welcome);
}
