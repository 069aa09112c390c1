/*
 * Opens a received relay entry, checks its payload and decides where it goes. Statuses go to the
 * story archive, messages without an open chat are staged, and the others are given to the
 * endpoint. A message that is rejected on the way is quarantined, while any other error reaches
 * the caller. `failureOf` reads the noted failures, both for own messages delivered here and for
 * callers elsewhere.
 */
import { isExactRecord, isIntegerWithin, isOneOf, isRecord, LATEST_TIME } from '@/basics/record-checks';
import { decodeBase64, decodeUtf8 } from '@/core/crypto/codecs';
import type { SecureRelayEntry } from '@/native/secure-engine/records';
import { receiveSecureStory } from '@/secure/lifecycle/stories/archive';
import { SecureStoryRejectedError } from '../records/stories';
import { readEngineStatus } from './engine-status';
import { deliveryFailures, quarantine, stagedArchive } from './journals';
import {
  type SecureChatEndpoint,
  SecureChatRejectedError,
  type SecureDeliveryFailure,
  type SecureReceivedMessage,
} from './received-message';
import { chatFailure } from './target';

/**
 * In decoded bytes: 786,432 of them are 1,048,576 characters of Base64.
 */
const LONGEST_PAYLOAD = 786_432;
const TYPES = [
  'text',
  'voice',
  'attachment',
  'social',
  'location',
  'receipt',
  'reaction',
  'missed',
  'delete',
  'story',
] as const;

/** Gives a received message to its chat, or keeps it until that is open. What no chat may take is set aside. */
export async function deliver(
  owner: string,
  entry: SecureRelayEntry,
  endpoint: SecureChatEndpoint | undefined,
  guard: () => void,
): Promise<void> {
  try {
    const message = openEntry(owner, entry);
    // Comes before the endpoint check, as a status needs no open chat. The `await` matters:
    // without it a rejection would get past the `catch` below.
    if (message.payload.type === 'story') return await takeStory(owner, message);
    if (!endpoint) return await stagedArchive.save(owner, entry);
    await endpoint.receive(message);
    guard();
    if (message.own && !message.published) await tellFailure(owner, message, endpoint, guard);
  } catch (error) {
    // Only these two errors say that the message itself is unacceptable. A lease that ended or a
    // failed write must not put a good message into quarantine.
    if (!(error instanceof SecureChatRejectedError || error instanceof SecureStoryRejectedError)) throw error;
    guard();
    await quarantine.quarantine(owner, entry, error.message);
  }
}

/** Statuses aren't part of the chat that they travel through. */
async function takeStory(owner: string, message: SecureReceivedMessage): Promise<void> {
  const fence = (await readEngineStatus(owner))?.fences.find(({ room }) => room === message.room);
  if (!fence) throw chatFailure();
  await receiveSecureStory(owner, message, fence.contextKey);
}

/** The message may have failed before its chat had it. */
async function tellFailure(
  owner: string,
  { room, senderDevice, id }: SecureReceivedMessage,
  endpoint: SecureChatEndpoint,
  guard: () => void,
): Promise<void> {
  const failure = await failureOf(owner, room, senderDevice, id);
  guard();
  if (failure) await endpoint.failed?.(failure, guard);
}

/** Why an own message will never be delivered, once that is certain. */
export async function failureOf(
  owner: string,
  room: string,
  device: string,
  id: string,
): Promise<SecureDeliveryFailure | undefined> {
  const noted = await deliveryFailures.get(owner, room, device, id);
  // An expired invitation isn't final: the message can still go out with another one, so it
  // doesn't count as failed.
  if (!noted || noted.reason === 'unpublished-expired') return undefined;
  const { queueId, reason } = noted;
  return { room, id, queueId, device, reason };
}

/**
 * `own` compares accounts, not devices, so a message from another device of the owner is own too.
 * A missing `published` counts as not published.
 */
function openEntry(owner: string, { id, message, published }: SecureRelayEntry): SecureReceivedMessage {
  const { conversation: room, sender, payload } = message;
  return {
    id,
    room,
    sender: sender.account,
    senderDevice: sender.device,
    own: sender.account === owner,
    published: published === true,
    payload: parsePayload(payload),
  };
}

function parsePayload(text: string): SecureReceivedMessage['payload'] {
  try {
    const bytes = decodeBase64(text);
    // A payload that is too long becomes `false` without being parsed, and the record check then
    // refuses it.
    const value: unknown = bytes.length <= LONGEST_PAYLOAD && JSON.parse(decodeUtf8(bytes));
    if (
      isExactRecord(value, ['v', 'type', 'time', 'data']) &&
      value.v === 3 &&
      isOneOf(value.type, TYPES) &&
      isIntegerWithin(value.time, 1, LATEST_TIME) &&
      isRecord(value.data)
    ) {
      return { type: value.type, time: value.time, data: value.data };
    }
  } catch {
    // Refused below.
  }
  // Bad Base64, bad JSON and a wrong shape all end in this one error, which `deliver` answers with
  // quarantine.
  throw new SecureChatRejectedError('Повреждённое защищённое сообщение.');
}
