import { bytesToHex, hexToBytes, randomBytes } from '@noble/ciphers/utils.js';
import { isIdentifier } from '@/basics/record-checks';
import { secrets } from '@/platform/secrets';

export type TransferKey = { transferId: string; key: Uint8Array; side: 'sender' | 'receiver' };

const keptName = (transferId: string) => `streaming-video-${transferId}`;

const live = new Map<string, TransferKey>();

export const randomReference = () => bytesToHex(randomBytes(16));

function hold(transferId: string, keyHex: string, side: TransferKey['side']): string {
  if (!isIdentifier(transferId, 32) || !isIdentifier(keyHex, 64)) throw new Error('Invalid video key');
  const handle = randomReference();
  live.set(handle, { transferId, key: hexToBytes(keyHex), side });
  return handle;
}

export function keyOf(handle: string): TransferKey {
  const held = live.get(handle);
  if (!held) throw new Error('The video key was released');
  return held;
}

/** A receiver finds its key in the video's header each time: nothing of it is stored. */
export const holdReceiverKey = (transferId: string, keyHex: string) => hold(transferId, keyHex, 'receiver');

/** A sender's key outlives the page, sealed with a key that the browser doesn't give away. */
export async function holdSenderKey(transferId: string, keyHex: string): Promise<string> {
  const handle = hold(transferId, keyHex, 'sender');
  await secrets.set(keptName(transferId), keyHex, 'after-first-unlock');
  return handle;
}

export async function reopenSenderKey(transferId: string): Promise<string> {
  const keyHex = await secrets.get(keptName(transferId));
  if (!keyHex) throw new Error('No key is kept for this video');
  return hold(transferId, keyHex, 'sender');
}

export const forgetSenderKey = (transferId: string) => secrets.remove(keptName(transferId));

export function releaseKey(handle: string): TransferKey | undefined {
  const held = live.get(handle);
  live.delete(handle);
  return held;
}
