import { createSingleFlight } from '@/basics/single-flight';
import { compareTexts } from '@/basics/text-order';
import { hex } from '@/core/crypto/codecs';
import type { GroupMessage } from '@/model/messages/message-records';
import type { Departures } from '../../departures';
import type { NamedMessage } from '../../open-chat';
import type { WaitingChanges } from '../changes/waiting-changes';
import type { GroupCore } from '../conversation/group-core';
import type { GroupWireReference } from '../conversation/history-record';
import { secureActive } from '../conversation/secure-road';
import { refreshVisibility } from '../receiving/archive-ingest';
import type { GroupOutbox } from '../sending/outbox';
import type { UnsavedTexts } from '../sending/unsaved-texts';
import { type DeletionScope, deleteLocal } from './delete-locally';
import type { DeletionLog } from './deletion-log';
import { MOST_ITEMS } from './deletion-page';
import { NO_DELETION } from './deletion-status';
import { withdrawUnanswered } from './leftovers';
import { clearSecurely, queueDeletions } from './secure-deletion';
import { isSecureSelection, isUnanswered, selectedMessages, wireReferences } from './selected-messages';

/** What the user deletes in the chat: messages, or all of it. What has left already goes at the server, too. */
export class GroupDeletions {
  /** The server's names of deletions that it hasn't confirmed yet. */
  private readonly requests = new Map<string, string>();
  private clearing?: string | undefined;
  private readonly withdrawals = createSingleFlight<void>();

  constructor(
    private readonly chat: GroupCore,
    private readonly departures: Departures<GroupMessage>,
    private readonly unsavedTexts: UnsavedTexts,
    private readonly outbox: GroupOutbox,
    private readonly waitingChanges: WaitingChanges,
    private readonly log: DeletionLog,
  ) {}

  async delete(given: readonly NamedMessage[], scope: DeletionScope = 'me'): Promise<void> {
    const { chat } = this;
    chat.assertOpen();
    if (scope !== 'me' && scope !== 'all') throw new Error('Неверное действие удаления.');
    const selection = await this.departures.discard(given, id => this.unsavedTexts.forget(id));
    if (given.length && !selection.length) return;
    const selected = selectedMessages(chat, selection);
    if (isSecureSelection(selected)) return this.deleteSecure(selected, scope);
    const { protocol, messageDeletion } = chat.hub;
    if (!selected.every(isUnanswered)) {
      if (protocol === 1 && scope === 'me') return deleteLocal(chat, selection);
      if (protocol === 1 || messageDeletion !== 2) throw new Error(NO_DELETION);
      if (scope === 'all' && selected.some(({ from }) => from !== 'me')) {
        throw new Error('Удалить у всех можно только свои сообщения.');
      }
    }
    await this.outbox.withPendingDeletion(selected, () => this.takeBack(selection, scope));
  }

  /** The whole chat, for this member. */
  async clear(): Promise<void> {
    const { chat } = this;
    const isSecure = await secureActive(chat);
    if (isSecure || chat.hub.protocol === 1) {
      await this.discardUnstored();
      return isSecure ? clearSecurely(chat) : deleteLocal(chat, chat.messages);
    }
    const unsent = () => chat.messages.filter(({ remote }) => !remote);
    // It doesn't leave meanwhile, and is still there when the server can't be reached.
    await this.outbox.withPendingDeletion(unsent(), async () => {
      await this.clearAtServer();
      await this.discardUnstored();
      await this.takeBack(unsent(), 'me');
    });
  }

  /** Tells the server of own messages that were deleted before it had confirmed them. */
  withdraw(): Promise<void> {
    return this.withdrawals('', () => withdrawUnanswered(this.chat));
  }

  /** What waits to leave needs no server for that: it goes at once, and the server hears of it when it can be reached. */
  private async takeBack(selection: readonly NamedMessage[], scope: DeletionScope): Promise<void> {
    const { chat } = this;
    // Whatever was being sent has come to its end by now, and may have got its place on the server.
    const known = selectedMessages(chat, selection).filter(message => !isUnanswered(message));
    if (known.length) await this.deleteAtServer(known, scope);
    await deleteLocal(chat, selection, scope);
    this.withdraw().catch(() => {});
  }

  private async deleteAtServer(messages: readonly GroupMessage[], scope: DeletionScope): Promise<void> {
    const { chat, requests } = this;
    const { hub, summary, epoch } = chat;
    const references = [...(await wireReferences(chat, messages)).values()];
    references.sort(compareReferences);
    try {
      for (let at = 0; at < references.length; at += MOST_ITEMS) {
        const items = references.slice(at, at + MOST_ITEMS);
        const name = JSON.stringify([scope, items]);
        const requestId = requests.get(name) ?? hex(hub.random(16));
        requests.set(name, requestId);
        const body = { groupId: summary.id, requestId, epoch, scope, items };
        await refreshVisibility(chat, await hub.api.groupRequest('/api/groups/history/delete', body));
        await this.log.syncDeletions();
        requests.delete(name);
      }
    } catch (failure) {
      await this.log.syncDeletions().catch(() => {});
      throw failure;
    }
  }

  private async clearAtServer(): Promise<void> {
    const { chat } = this;
    const { hub, epoch, summary } = chat;
    if (hub.messageDeletion !== 2) throw new Error(NO_DELETION);
    this.clearing ??= hex(hub.random(16));
    const body = { groupId: summary.id, requestId: this.clearing, epoch };
    await refreshVisibility(chat, await hub.api.groupRequest('/api/groups/history/clear', body));
    await this.log.syncDeletions();
    this.clearing = undefined;
  }

  private async discardUnstored(): Promise<void> {
    this.departures.clear();
    this.chat.hub.emit();
    await this.unsavedTexts.forget();
  }

  /** The secure relay knows nothing of deletions: the others hear of it like of a message. */
  private async deleteSecure(selected: readonly GroupMessage[], scope: DeletionScope): Promise<void> {
    const { chat } = this;
    if (scope === 'all' && selected.some(({ from, readAt }) => from !== 'me' || readAt)) {
      throw new Error('Удалить у всех можно только свои непрочитанные сообщения.');
    }
    await this.outbox.withPendingDeletion(selected, async () => {
      if (scope === 'all') await chat.serial(() => queueDeletions(chat, selected));
      await deleteLocal(chat, selected);
      if (scope === 'all') await this.waitingChanges.flushControls();
    });
  }
}

function compareReferences(one: GroupWireReference, other: GroupWireReference): number {
  return compareTexts(one.sender, other.sender) || compareTexts(one.id, other.id);
}
