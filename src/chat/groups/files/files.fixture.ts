import type { Attachment } from '@/core/formats/attachment';
import { sealGroupPayload } from '@/model/messages/groups/group-wire';
import type { GroupMessage } from '@/model/messages/message-records';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { newFile, partOf } from '../../media/file.fixture';
import type { GroupConversation } from '../conversation/group-conversation';
import { idOf, messageOf, type Person, type scriptedServer } from '../groups.fixture';

const PAYLOAD_KEY = 'c'.repeat(64);

/** A file that a member has sent, and its message as the history holds it. */
export async function newGroupFile(
  chat: GroupConversation,
  number: number,
  author: Person,
  epoch: number,
  size: number,
  more: Partial<Attachment> = {},
  bytes?: Uint8Array,
) {
  const file = await newFile(`File ${number}`, size, more);
  if (bytes) {
    file.bytes = bytes;
    file.meta.digest = await chat.hub.storage.digest(bytes);
  }
  const { id: groupId } = chat.summary;
  const wireId = idOf(1000 + number);
  const remote: GroupMessage['remote'] = {
    format: 2,
    ...{ seq: number, groupId, wireId, revision: 1, payloadKey: PAYLOAD_KEY },
    ...{ sender: author.publicKey, senderEpoch: idOf(epoch), recipient: chat.publicKey, recipientEpoch: chat.epoch },
    ...{ createdAt: 1, expiresAt: 9e12, file: { bytes: size, parts: file.meta.parts }, voiceDigest: file.meta.digest },
  };
  const message = messageOf(number, author, epoch, { attachment: file.meta, remote, mediaDownload: 'pending' });
  return { ...file, message };
}

type GroupFile = Awaited<ReturnType<typeof newGroupFile>>;

/** The server has these files, as far as `uploaded` says. `reads` has the parts that were asked for, those of one request together. */
export function serveFiles(server: ReturnType<typeof scriptedServer>, files: readonly GroupFile[]) {
  const served = {
    /** By the number of the message; all parts when nothing is said. */
    uploaded: {} as { [wireId: string]: readonly number[] | undefined },
    reads: [] as (readonly number[])[],
    before: async (_parts: readonly number[]) => {},
  };
  const sealed = async (id: string, parts: readonly number[]) => {
    served.reads.push(parts);
    await served.before(parts);
    const file = files.find(({ message }) => message.remote!.wireId === id)!;
    return parts.map(index => {
      const part = { v: 2, groupId: file.message.remote!.groupId, wireId: id, index, base64: partOf(file, index) };
      return { part: index, ...sealGroupPayload(part, PAYLOAD_KEY, randomBytes) };
    });
  };
  const folder = '/api/groups/history/files';
  server.answers[`${folder}/status`] = ({ query }) => {
    const uploaded = served.uploaded[query.get('id')!];
    return { ready: !uploaded, uploaded };
  };
  server.answers[`${folder}/part`] = async ({ query }) => {
    const [{ nonce, ciphertext } = {}] = (await sealed(query.get('id')!, [Number(query.get('part'))])) as Partial<
      ReturnType<typeof sealGroupPayload>
    >[];
    return { nonce, ciphertext };
  };
  const groupFileParts: ServerClient['groupFileParts'] = (_group, _epoch, _sender, id, parts) => sealed(id, parts);
  Object.assign(server.client, { groupFileParts });
  return served;
}
