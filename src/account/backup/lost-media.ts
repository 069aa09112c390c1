import type { Identity } from '@/core/crypto/identity';
import { partCount } from '@/core/formats/attachment-limits';
import { encryptLocalAsync } from '@/core/storage/media/native-sealing';
import { type MediaSender, mediaRemovedKey } from '@/core/storage/media/personal-media-guards';
import type { BackupRecord } from './archive-format';
import type { MessageMedia } from './message-media';

/** Files and recordings that are stored: the keys of their parts, streamed videos, and the keys of recordings. */
type StoredMedia = {
  readonly parts: readonly string[];
  readonly videos: readonly { readonly prefix: string; readonly bytes: number }[];
  readonly voices: readonly string[];
};

/**
 * What should be on the device by what the messages say, and is gone. One lost file must not hold up all backups to come: its
 * message travels as one whose file was removed here. Gives the contacts from whose chats something is missing, one for each
 * file; films that haven't left yet are no part of a backup, and count as well.
 */
export async function* lostMediaRecords(
  told: MessageMedia,
  { parts, videos, voices }: StoredMedia,
  identity: Identity,
): AsyncGenerator<BackupRecord, string[], undefined> {
  const stored = new Set([...parts, ...voices]);
  for (const { prefix, bytes } of videos) {
    for (let index = 0; index < partCount(bytes); index++) stored.add(`${prefix}part:${index}`);
  }
  const isWhole = ({ prefix, parts }: { prefix: string; parts: number }) =>
    Array.from({ length: parts }, (_, index) => `${prefix}part:${index}`).every(key => stored.has(key));
  const kept = told.kept();
  const lost = [
    ...kept.files.filter(file => !isWhole(file)).map(({ prefix }) => prefix.slice('file:'.length, -1)),
    ...kept.voices.filter(key => !stored.has(key)),
  ];
  const contacts = told.unsentFilms();
  for (const message of lost) {
    const [owner, peer, from, id] = message.split(':') as [string, string, MediaSender, string];
    const value = await encryptLocalAsync(true, identity);
    yield { store: 'value', key: mediaRemovedKey(owner, peer, { from, id }), value };
    contacts.push(peer);
  }
  return contacts;
}
