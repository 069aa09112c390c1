/*
 * Makes one attempt to get an own message to the server: finds it by id, then hands it to the
 * secure or the ordinary sender. One progress serves the whole attempt; `release` goes to the
 * ordinary sender alone.
 */
import { beginProgress } from '../../media/transfer/send-progress';
import { secureActive, stagesArchiveText } from '../conversation/secure-road';
import { sendOrdinary } from './send-ordinary';
import { transmitSecure } from './send-secure';
import type { SendingChat } from './sending-chat';
import { findOwnMessage } from './waiting-messages';

/** One attempt. `release` lets the next message of the lane start. */
export async function sendWaiting(
  chat: SendingChat,
  id: string,
  signal: AbortSignal,
  release: () => void = () => {},
): Promise<void> {
  chat.assertSending(signal);
  const message = findOwnMessage(chat, id);
  // These end the attempt quietly, so a repeated call can't send a settled message again.
  if (!message || message.deleted || message.status === 'delivered' || message.remote?.format === 2) return;
  const progress = message.secureFailure ? undefined : beginProgress(chat, message);
  try {
    if (await secureActive(chat, stagesArchiveText(chat, message))) {
      await transmitSecure(chat, message, signal, progress);
      progress?.finish();
    } else {
      // A message marked secure must not fall back to the ordinary road.
      if (message.secure) throw new Error('Защита общего чата недоступна.');
      await sendOrdinary(chat, message, signal, release, progress);
    }
  } catch (failure) {
    progress?.fail();
    throw failure;
  }
}
