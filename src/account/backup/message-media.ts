import { isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import type { Attachment } from '@/core/formats/attachment';
import type { VoiceMetadata } from '@/core/formats/voice-message';
import { localHistoryKind } from '@/core/storage/history/history-envelope';
import { attachmentPrefix } from '@/core/storage/media/attachment-store';
import { voiceKey } from '@/core/storage/media/voice-store';
import { parseSocialLetters } from '@/model/letters/social-letter';
import { parseGroupMessages } from '@/model/messages/groups/group-messages';
import { mergeHistories } from '@/model/messages/history-merge';
import type { ChatMessage, GroupMessage, HistoryRef } from '@/model/messages/message-records';

/** What a message says of its file or recording. `isKept`: the device must have it. Other files may lie on the server alone. */
export type ToldMedia<Meta> = { readonly meta: Meta; readonly isKept: boolean };

const GONE =
  /^roda\.(?:history\.v1:[0-9a-f]{64}:([0-9a-f]{64}):vps-relay:(?:deleted:(me|peer)|delete-all:(me))|media-removed\.v1:[0-9a-f]{64}:([0-9a-f]{64}):(me|peer)):([0-9a-f]{32})$/;
const GROUP = /^roda\.group-history\.v1:(.+)$/;

/** Gathers from the records of a profile which files and recordings belong to it. */
export class MessageMedia {
  /** By what the keys of a file begin with, and by the key of a recording. */
  readonly #files = new Map<string, ToldMedia<Attachment>>();
  readonly #voices = new Map<string, ToldMedia<VoiceMetadata>>();
  readonly #gone = new Set<string>();
  /** By the message, whom an own film is for that hasn't left yet. Only the phone that sends it can go on with it. */
  readonly #unsentFilms = new Map<string, string>();

  constructor(private readonly identity: Identity) {}

  /** `held` is what the record under `key` holds. */
  take(key: string, held: unknown): void {
    const { publicKey } = this.identity;
    const [, peer, deleted, withdrawn, removedOf, removed, id] = GONE.exec(key) ?? [];
    if (id) {
      const from = deleted ?? withdrawn ?? removed;
      this.#drop((peer ?? removedOf)!, { id, from: from as HistoryRef['from'] });
      return;
    }
    const kind = localHistoryKind(key, publicKey);
    if (kind === 'personal') {
      const contact = key.split(':')[2]!;
      for (const message of mergeHistories([], held)) {
        this.#takeMessage(contact, message, isOnDevice(message));
        if (isUnsentFilm(message)) this.#unsentFilms.set(message.id, contact);
      }
    } else if (kind === 'social') {
      for (const letter of parseSocialLetters(held)) this.#takeMessage(letter.peer, letter, false);
    } else if (kind === 'group') {
      const messages = parseGroupMessages(isRecord(held) ? held.messages : undefined, publicKey);
      for (const message of messages) this.#takeGroupMessage(GROUP.exec(key)![1]!, message);
    }
  }

  file(prefix: string): ToldMedia<Attachment> | undefined {
    return this.#gone.has(prefix) ? undefined : this.#files.get(prefix);
  }

  voice(key: string): ToldMedia<VoiceMetadata> | undefined {
    return this.#gone.has(key) ? undefined : this.#voices.get(key);
  }

  /** The contacts to whom films haven't left yet, one for each. */
  unsentFilms(): string[] {
    return [...this.#unsentFilms.values()];
  }

  /** What the device must have. */
  kept(): { files: { prefix: string; parts: number }[]; voices: string[] } {
    const needed = <Meta>(told: ReadonlyMap<string, ToldMedia<Meta>>) =>
      [...told].filter(([key, { isKept }]) => isKept && !this.#gone.has(key));
    return {
      files: needed(this.#files).map(([prefix, { meta }]) => ({ prefix, parts: meta.parts })),
      voices: needed(this.#voices).map(([key]) => key),
    };
  }

  #drop(peer: string, { from, id }: HistoryRef): void {
    this.#gone.add(attachmentPrefix(this.identity, peer, from, id));
    this.#gone.add(voiceKey(this.identity, peer, from, id));
  }

  #takeMessage(
    peer: string,
    message: HistoryRef & { deleted?: boolean; attachment?: Attachment; voice?: VoiceMetadata },
    isKept: boolean,
  ): void {
    const { from, id, deleted, attachment, voice } = message;
    if (deleted) this.#drop(peer, message);
    if (attachment) {
      const prefix = attachmentPrefix(this.identity, peer, from, id);
      this.#tell(this.#files, prefix, { meta: attachment, isKept }, ({ digest }) => digest);
    }
    if (voice) {
      const key = voiceKey(this.identity, peer, from, id);
      this.#tell(this.#voices, key, { meta: voice, isKept }, ({ mime, duration, bytes }) =>
        [mime, duration, bytes].join(),
      );
    }
  }

  /**
   * A letter and a message of one id share their file. Whoever has sent two must not hold up all backups to come: the one that is
   * there goes along unchecked.
   */
  #tell<Meta>(
    told: Map<string, ToldMedia<Meta>>,
    key: string,
    media: ToldMedia<Meta>,
    contentOf: (meta: Meta) => string,
  ): void {
    const known = told.get(key);
    if (known && contentOf(known.meta) !== contentOf(media.meta)) this.#gone.add(key);
    told.set(key, media);
  }

  #takeGroupMessage(place: string, { author, id, deleted, attachment, voice }: GroupMessage): void {
    if (deleted) return;
    const prefix = `group-file:${place}:${author}:${id}:`;
    if (attachment) this.#files.set(prefix, { meta: attachment, isKept: false });
    if (voice) this.#voices.set(`${prefix}voice`, { meta: voice, isKept: false });
  }
}

function isUnsentFilm({ from, deleted, mediaV2, mediaV2SendCancelled }: ChatMessage): boolean {
  return from === 'me' && !deleted && mediaV2?.state === 'open' && !mediaV2SendCancelled;
}

/** Of a chat with one contact all files are on the device, but for those that are still arriving, or never will. */
export function isOnDevice(message: ChatMessage): boolean {
  const { mediaDownload, mediaV2, mediaV2Unavailable, mediaV2SendCancelled, statusStory, profileCover } = message;
  const isUnderway = mediaDownload || mediaV2?.state === 'open' || mediaV2Unavailable || mediaV2SendCancelled;
  return !isUnderway && !statusStory && !profileCover;
}
