import type { Attachment } from '@/core/formats/attachment';
import { beginMediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import type { ChatMessage } from '@/model/messages/message-records';
import { mediaV2FinalCard } from '@/model/messages/streaming-video-card';
import type { Conversation } from '../../personal/conversation/conversation';
import type { MediaV2Runtime } from '../runtime/native-runtime';
import type { MediaV2ReceiveResult } from '../transfer/receive-options';
import { incomingCard, isComplete } from './video-card';

const NO_COPY = 'Локальная копия видео недоступна.';

export const videoCommitOperations = {
  /** A video is here whole: its message shows it, and then its sender and the server hear. Nothing when it was deleted. */
  async commitMediaV2Receive(
    this: Conversation,
    id: string,
    provisional: Attachment,
    runtime: Pick<MediaV2Runtime, 'forgetPlayable'>,
    { manifest, actualBytes, acknowledge }: MediaV2ReceiveResult,
    onCommitted: () => void,
  ): Promise<ChatMessage | undefined> {
    this.mediaV2Waiting.delete(id);
    const trace = beginMediaTransferTrace('receive', actualBytes);
    const timed = async (phase: 'receive-history' | 'receive-ack', work: () => Promise<void>) => {
      const end = trace.span(phase);
      await work().finally(end);
    };
    try {
      await timed('receive-history', () =>
        this.changeMessage({ id, from: 'peer' }, ({ mediaDownload: _, mediaV2NativeOnly: __, ...card }) =>
          card.mediaV2Unavailable ? undefined : { ...card, ...mediaV2FinalCard(provisional, manifest) },
        ),
      );
      const card = incomingCard(this, id);
      if (!card || !isComplete(card)) {
        trace.finish('cancelled');
        return undefined;
      }
      onCommitted();
      await timed('receive-ack', () => this.acknowledgeFinalMediaV2(id, () => acknowledge(this.historySignal())));
      runtime.forgetPlayable(id);
      trace.finish('ok');
      return card;
    } catch (error) {
      trace.finish('error');
      throw error;
    }
  },

  /** Tells the sender that their video is here, and the server with `acknowledge`. Last of all the journal goes. */
  async acknowledgeFinalMediaV2(this: Conversation, id: string, acknowledge?: () => Promise<unknown>): Promise<void> {
    const card = incomingCard(this, id);
    if (!card || !isComplete(card)) throw new Error(NO_COPY);
    await this.receivedReceipt(id, card.readAt !== undefined, card.secureRoom !== undefined);
    await acknowledge?.();
    await this.removeMediaV2ReceiveJournal(id);
  },

  /** Fails when the file of a video that counts as received isn't there. */
  async assertReceivedCopy(this: Conversation, { id, mediaV2 }: ChatMessage): Promise<void> {
    const runtime = this.hooks.mediaV2();
    if (!runtime || mediaV2?.state !== 'final') throw new Error(NO_COPY);
    const { digest, actualBytes: bytes } = mediaV2;
    await runtime.resource({ transferId: id, direction: 'receive', digest, bytes, signal: this.historySignal() });
  },
};
