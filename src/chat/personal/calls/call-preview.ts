import { isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { callAlerts } from '@/calls/state/system-call-host';
import { isSameScope, type MessengerScope } from '@/chat/messenger-scope';
import { open } from '@/core/crypto/sealed-packets';
import { assertSessionDescription } from '@/model/calls/session-description';
import { androidRuntime } from '@/native/android-runtime';
import type { Messenger } from '../messenger/messenger';
import { retainedMessenger } from '../messenger/messenger-runtime';
import { readPushScope } from '../messenger/push-restore';
import { isSignal, readInboxAtPace } from '../polling/inbox-read';
import type { InboxEnvelope } from '../reception/inbox';
import { RINGING_MS } from './conversation-calls';

/** The call that a push has announced. */
type Announced = { readonly workId: string; readonly session: string; readonly expiresAt: number };

/**
 * Shows who is calling where the phone's service can't receive the call by itself. The offer stays in the inbox. Whether
 * it `isPermitted` is asked before every step.
 */
export async function previewFallbackCall(
  workId: string,
  session: string,
  expiresAt: number,
  isPermitted: () => Promise<boolean>,
): Promise<void> {
  const isWanted = async () => (await isPermitted()) && (await androidRuntime().signalReceptionAllowed?.()) !== true;
  if (!(await isWanted())) return;
  const scope = await readPushScope();
  const hub = retainedMessenger();
  if (!scope || !hub?.api || hub.publicKey !== scope.identity.publicKey || hub.server !== 'online') return;
  if (!(await isPermitted())) return;
  const { envelopes } = await readInboxAtPace(hub.api, hub.inboxPace, true);
  for (const envelope of envelopes.filter(isSignal)) {
    if (!(await isWanted()) || retainedMessenger() !== hub) return;
    // What can't be opened, or is no call, says nothing of the others.
    const isShown = await preview(hub, scope, envelope, { workId, session, expiresAt }, isWanted).catch(() => false);
    if (isShown) return;
  }
}

async function preview(
  hub: Messenger,
  scope: MessengerScope,
  envelope: InboxEnvelope,
  { workId, session, expiresAt }: Announced,
  isWanted: () => Promise<boolean>,
): Promise<boolean> {
  const { sender, id } = envelope;
  const { identity } = scope;
  const dialog = hub.dialogs.get(sender);
  const isOpen = () => hub.dialogs.get(sender) === dialog && !hub.blocked.has(sender) && retainedMessenger() === hub;
  if (!dialog?.initialized || !isOpen()) return false;

  const packet = open(envelope, identity, sender);
  if (packet.id !== id || packet.type !== 'offer' || packet.mode !== dialog.contact.mode) return false;
  const offer: unknown = packet.data;
  assertSessionDescription(offer);
  const age = sharedTime() - packet.time;
  const until = Math.min(expiresAt, Date.now() + RINGING_MS - age);
  if (offer.type !== 'offer' || !offer.voice || offer.session !== session || until <= Date.now()) return false;
  const status = await hub.api!.nativeCallStatus(session, sender);
  if (!isRecord(status) || status.active !== true) return false;

  const alerts = callAlerts();
  const hasAlerts = await alerts.load().then(
    () => true,
    () => false,
  );
  const now = await readPushScope();
  const isSame = now && isSameScope(now, scope) && now.identity.secretKey === identity.secretKey;
  if (!isSame || !(await isWanted()) || !isOpen()) return false;
  const { name, notificationSound } = dialog.contact;
  const { sound, vibration, incomingCalls, ringtone } = alerts.current();
  const isHeard = hasAlerts && (notificationSound ?? incomingCalls);
  await androidRuntime().notifyCallPreview?.(workId, {
    owner: identity.publicKey,
    session,
    name,
    expiresAt: until,
    ringtone,
    sound: isHeard && sound,
    vibration: isHeard && vibration,
  });
  return true;
}
