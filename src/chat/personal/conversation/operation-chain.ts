import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import type { PeerPacket, PeerPacketType } from '@/core/crypto/sealed-packets';
import { assertPairWritable } from '@/core/storage/history/pair-state';
import { randomBytes } from '@/platform/random';
import type { Conversation } from './conversation';

const CLOSED = 'Диалог закрыт.';

export const operationChainOperations = {
  /** Runs `operation` when every earlier one has settled. Whoever makes new messages of the present ones does it inside. */
  serialize<Result>(this: Conversation, operation: () => Promise<Result> | Result): Promise<Result> {
    return this.operations.run('', () => {
      this.assertOpen();
      return operation();
    });
  },

  /** Fails when the chat was closed, the profile has changed, or the pairing in which the chat was opened is over. */
  assertOpen(this: Conversation): void {
    if (this.closed) throw new Error(CLOSED);
    if (this.identity.historyKey !== this.historyIdentityKey) {
      throw new Error('Профиль изменился. Откройте диалог заново.');
    }
    assertPairWritable(this.identity.publicKey, this.peer, this.pairGeneration);
  },

  /** `assertOpen`, for a send that may have been given up, too. */
  assertSending(this: Conversation, signal?: AbortSignal): void {
    this.assertOpen();
    if (signal?.aborted) throw new Error(CLOSED);
  },

  /** Fires when the chat closes. */
  historySignal(this: Conversation): AbortSignal {
    return this.historyAbort.signal;
  },

  /** A packet to the peer, of this moment. */
  packet(
    this: Conversation,
    type: PeerPacketType,
    data: PeerPacket['data'],
    id: string = hex(randomBytes(16)),
  ): PeerPacket {
    return { v: 1, id, from: this.identity.publicKey, to: this.peer, mode: this.mode, time: sharedTime(), type, data };
  },
};
