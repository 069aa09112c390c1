import type { GroupMessage } from '@/model/messages/message-records';
import type { ReelSendHandle } from '../../media/transfer/send-progress';
import type { SendingChat } from '../sending/sending-chat';
import type { OrdinaryWire } from '../sending/wire-records';
import { uploadArchive } from './archive-upload';
import { uploadForEach } from './older-upload';

/** The file or recording of a message, if it has one, before the message itself. */
export async function uploadFile(
  chat: SendingChat,
  wire: OrdinaryWire,
  message: GroupMessage,
  signal: AbortSignal,
  release: () => void,
  progress: ReelSendHandle | undefined,
): Promise<void> {
  const { attachment, voice } = message;
  if (wire.format !== 2) {
    // There a recording is a part of the message.
    if (attachment) await uploadForEach(chat, wire, message, signal, progress);
  } else if (attachment || voice) {
    await uploadArchive(chat, wire, message, signal, release, progress);
  }
}
