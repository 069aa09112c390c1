import { encodeBase64 } from '@/basics/base64';
import type { Identity } from '@/core/crypto/identity';
import { FILE_PART_BYTES, partCount } from '@/core/formats/attachment-limits';
import { encryptLocalAsync } from '@/core/storage/media/native-sealing';
import { loadLocalChatMediaV2, loadLocalChatMessages } from '@/model/messages/local/chat-loaders';
import { files } from '@/platform/files';
import type { BackupRecord } from './archive-format';
import { isOnDevice } from './message-media';

const MARK = /^(file:[0-9a-f]{64}:([0-9a-f]{64}):(me|peer):([0-9a-f]{32}):)streamed-video$/;

export const isVideoMark = (key: string) => MARK.test(key);

/**
 * The device's video module keeps streamed videos as whole files. Another device gets them in parts, as it has all other
 * files. `mark` is the key that tells of one.
 */
export async function* streamedVideoRecords(mark: string, identity: Identity): AsyncGenerator<BackupRecord> {
  const [, prefix, peer, from, id] = MARK.exec(mark)!;
  const messages = await loadLocalChatMessages(peer!);
  const message = messages.find(each => each.id === id && each.from === from);
  if (message?.mediaV2?.state !== 'final' || !isOnDevice(message)) return;
  const { uri, bytes } = await loadLocalChatMediaV2(peer!, message);
  for (let index = 0; index < partCount(bytes); index++) {
    const part = await files.read(uri, index * FILE_PART_BYTES, FILE_PART_BYTES);
    const clear = { index, base64: encodeBase64(part) };
    const value = await encryptLocalAsync(clear, identity);
    yield { store: 'attachment', key: `${prefix}part:${index}`, value, clear };
  }
}
