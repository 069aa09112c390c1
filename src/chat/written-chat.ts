/*
 * Declares, as types only, the surface through which a composer writes to a chat. The three send
 * methods return promises and can take a `saved` callback that is given an id. Voice and
 * attachments also take a place of the type that `reserveOutgoing` returns.
 */
import type { OutgoingIntent } from '@/chat/personal/conversation/outgoing-places';
import type { ComposerSubmission } from '@/chat/personal/sending/send-text';
import type { Attachment } from '@/core/formats/attachment';
import type { VoiceMessage } from '@/core/formats/voice-message';
import type { MessageOptions } from '@/model/messages/message-records';

type Saved = (id: string) => void;

/** A chat as its composer sees it: with one contact, or with a group. */
export type WrittenChat = {
  stagedText(id: string): boolean;
  reserveOutgoing(): OutgoingIntent;
  sendText(text: string, saved?: Saved, options?: MessageOptions, composer?: ComposerSubmission): Promise<void>;
  /**
   * Here and in `sendAttachment` the options come before `saved`; in `sendText` they come after
   * it.
   */
  sendVoice(voice: VoiceMessage, options?: MessageOptions, saved?: Saved, place?: OutgoingIntent): Promise<void>;
  sendAttachment(
    meta: Attachment,
    bytes: Uint8Array,
    options?: MessageOptions,
    saved?: Saved,
    place?: OutgoingIntent,
  ): Promise<void>;
};
