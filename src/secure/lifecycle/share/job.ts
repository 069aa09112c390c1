import type { AttachmentKind } from '@/core/formats/attachment-limits';
import { partCount } from '@/core/formats/attachment-limits';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseSecureMedia, type SecureMedia } from '@/core/formats/secure-media';
import { secureInitialPeerEpoch } from '@/secure/protocol/trust/chat-context';

/** Whom another app's text or file is for, as they were when the user chose them. */
export type SecureShareTarget =
  | { readonly kind: 'peer'; readonly id: string; readonly epoch?: string }
  | {
      readonly kind: 'group';
      readonly id: string;
      readonly revision: number;
      readonly members: readonly { readonly publicKey: string; readonly epoch: string }[];
    };

/** How the share sheet names a chat. */
export type SecureShareSelection =
  | { readonly kind: 'peer'; readonly id: string; readonly epoch: string }
  | { readonly kind: 'group'; readonly id: string };

export type SecureShareFile = {
  /** Of the share sheet. */
  readonly id: string;
  readonly name: string;
  readonly mime: string;
  readonly bytes: number;
  readonly digest: string;
  readonly kind: AttachmentKind;
};

/** One text or file for a secure chat, from its choice until it has left. Share sheet and app both go on with it. */
export type SecureShareJob = {
  readonly v: 3;
  readonly owner: string;
  /** Of the secure engine. */
  readonly instance: string;
  readonly room: string;
  readonly target: SecureShareTarget;
  /** Of the message, and of its file. */
  readonly id: string;
  readonly time: number;
  readonly text: string;
  readonly checkpoint: SecureCheckpoint;
  readonly file?: SecureShareFile;
  readonly media?: SecureMedia;
  readonly complete: boolean;
};

export function secureShareSelection(owner: string, target: SecureShareTarget): SecureShareSelection {
  const { kind, id } = target;
  if (kind === 'group') return { kind, id };
  return { kind, id, epoch: target.epoch ?? secureInitialPeerEpoch([owner, id]) };
}

/** The message that the job becomes. */
export function secureSharePayload({ owner, target, id, time, text, file, media }: SecureShareJob) {
  const toGroup = target.kind === 'group' && {
    groupId: target.id,
    messageId: id,
    senderEpoch: target.members.find(({ publicKey }) => publicKey === owner)?.epoch,
    recipients: target.members.flatMap(({ publicKey }) => (publicKey === owner ? [] : publicKey)),
  };
  if (!file) return { v: 3, time, type: 'text', data: { ...toGroup, text } };
  const { name, mime, bytes, digest, kind } = file;
  const attachment = { name, mime, bytes, parts: partCount(bytes), digest, kind, ...(text && { caption: text }) };
  return { v: 3, time, type: 'attachment', data: { ...toGroup, attachment, secureMedia: parseSecureMedia(media) } };
}
