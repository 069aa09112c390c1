import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { Refusal } from '../ground/refusal';
import { LongReply, type Server } from '../ground/server';
import { loadPart, type PartedFile, storedParts } from './file-parts';
import type { SupportAccount } from './support-account';

type SentFile = PartedFile & { readonly name: string; readonly person: string };

/**
 * A file that `person` has sent to the support, as an administrator gets it. Its parts are opened one after the other while it
 * is sent: a large one never lies in the memory as a whole.
 */
export function openedFile(server: Server, support: SupportAccount, file: SentFile): LongReply {
  if (storedParts(server, 'file_parts', file.file).length < file.parts) throw new Refusal(425, 'Файл ещё загружается.');
  const begin = Buffer.from(JSON.stringify({ name: file.name, base64: '' }).slice(0, -2));
  const end = Buffer.from('"}');
  const length = begin.length + 4 * Math.ceil(file.bytes / 3) + end.length;
  return new LongReply('application/json', length, openedChunks());

  function* openedChunks() {
    yield begin;
    // Three bytes are four characters: what a part has beyond that goes with the next one.
    let rest = Buffer.alloc(0);
    for (let part = 0; part < file.parts; part++) {
      const bytes = Buffer.concat([rest, openPart(server, support, file, part)]);
      const whole = part === file.parts - 1 ? bytes.length : bytes.length - (bytes.length % 3);
      yield Buffer.from(bytes.toString('base64', 0, whole));
      rest = bytes.subarray(whole);
    }
    yield end;
  }
}

function openPart(
  server: Server,
  support: SupportAccount,
  { file, id, bytes, person }: SentFile,
  index: number,
): Buffer {
  const packet = support.open(person, loadPart(server, 'file_parts', { file }, index));
  const isPart = packet?.id === id && packet.type === 'file-part' && packet.data.index === index;
  const content = Buffer.from(isPart ? String(packet.data.base64) : '', 'base64');
  // With another size the reply would have another length than it said.
  if (content.length !== Math.min(FILE_PART_BYTES, bytes - index * FILE_PART_BYTES)) {
    throw new Error('A file to the support is damaged.');
  }
  return content;
}
