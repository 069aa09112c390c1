import type { GroupCore } from '../conversation/group-core';
import { removeSentWire, removeWaitingWire } from './waiting-wires';
import type { OrdinaryWire } from './wire-records';

/** The wires of own messages that the server has. The history names them until they are removed, at the latest after a restart. */
export class SentWires {
  private readonly messages = new Set<string>();

  constructor(private readonly chat: GroupCore) {}

  /** By message. */
  get ids(): readonly string[] {
    return [...this.messages];
  }

  /** Not before the history has the message as sent: one that still waits would lose its wire at the next start. */
  add(messageId: string): void {
    this.messages.add(messageId);
  }

  async remove(wire: OrdinaryWire): Promise<void> {
    await removeSentWire(this.chat, wire);
    this.messages.delete(wire.messageId);
  }

  /** What a killed app has left. */
  async removeLeft(ids: readonly string[] = []): Promise<void> {
    for (const id of ids) this.messages.add(id);
    for (const id of ids) {
      await removeWaitingWire(this.chat, { id, from: 'me' });
      this.messages.delete(id);
    }
  }
}
