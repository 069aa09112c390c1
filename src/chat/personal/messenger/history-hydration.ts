import { messagePresenceVisible } from '@/android/reception/reception-state';
import { timePassed } from '@/basics/time-passed';
import { liveCall } from '@/calls/state/call-state';
import { failureText } from '@/core/i18n/failure-text';
import { assertPairWritable } from '@/core/storage/history/pair-state';
import type { Dialog } from './dialog';
import type { HomeAlerts } from './home-alerts';
import type { HubCore } from './hub-core';
import { latestReceipt } from './read-marks';

const RETRY_MS = 7000;

type HydratingHub = HubCore & {
  readonly alerts: HomeAlerts;
  readonly url: string;
  readonly instance: string;
  readonly visiblePeer?: string | undefined;
  emitSoon(): void;
  markRead(peer: string): void;
  refreshOpenedNativeChat(peer: string): void;
  wakeInbox(): void;
};

/** Loads the histories of the chats, the most urgent first. With its history a chat is connected. */
export class HistoryHydration {
  /** Contacts whose messages wait at the server until their history is loaded. */
  readonly pendingIncomingPeers = new Set<string>();
  /** The chat that a screen wants loaded first. */
  private request: { readonly peer: string } | undefined;
  private readonly starts = new Map<Dialog, Promise<void>>();
  /** When a history last failed to load. */
  private readonly failures = new Map<Dialog, number>();
  private work: Promise<void> | undefined;
  private foregroundWork: Promise<void> | undefined;

  constructor(private readonly hub: HydratingHub) {}

  get requestedPeer(): string | undefined {
    return this.request?.peer;
  }

  /** Loads the chat's history and connects the chat. Fails with the load's failure, which the dialog then shows. */
  initializeDialog(dialog: Dialog): Promise<void> {
    if (dialog.initialized) return Promise.resolve();
    const running = this.starts.get(dialog);
    if (running !== undefined) return running;
    const start = this.initialize(dialog).finally(() => this.starts.delete(dialog));
    this.starts.set(dialog, start);
    return start;
  }

  /** Loads the histories that are still missing, one after the other, the most urgent first. Nothing when none is due. */
  hydrateDialogs(): Promise<void> | undefined {
    if (this.hub.closed) return undefined;
    this.loadRequested();
    if (this.work !== undefined) return this.work;
    const next = this.dialogsByUrgency();
    const first = next();
    if (!first) return undefined;
    this.work = this.loadAll(first, next).finally(() => {
      this.work = undefined;
    });
    return this.work;
  }

  /** A screen opens this chat: its history comes first, until the returned function is called. */
  prioritizeChatHistory(peer: string): () => void {
    const isNew = this.request?.peer !== peer;
    const request = { peer };
    this.request = request;
    this.loadRequested();
    if (isNew) this.hub.refreshOpenedNativeChat(peer);
    return () => {
      if (this.request === request) this.request = undefined;
    };
  }

  /** Loads the chat that a screen waits for. */
  loadRequested(): void {
    const { hub } = this;
    if (this.foregroundWork || hub.closed) return;
    if (!this.request || !messagePresenceVisible() || hub.calls.isCalling) return;
    const dialog = hub.dialogs.get(this.request.peer);
    if (!dialog || !this.mayLoad(dialog) || this.starts.has(dialog)) return;
    this.foregroundWork = this.initializeDialog(dialog)
      .catch(() => {})
      .finally(() => {
        this.foregroundWork = undefined;
        this.loadRequested();
      });
  }

  /** A history that failed to load is left alone for a while. */
  mayLoad(dialog: Dialog): boolean {
    const failure = this.failures.get(dialog) ?? Number.NEGATIVE_INFINITY;
    return !dialog.initialized && !this.hub.blocked.has(dialog.contact.publicKey) && timePassed(failure) >= RETRY_MS;
  }

  /** Whether anybody has waited for the contact's history. */
  forget(peer: string): boolean {
    const dialog = this.hub.dialogs.get(peer);
    if (dialog) this.failures.delete(dialog);
    const isRequested = this.request?.peer === peer;
    if (isRequested) this.request = undefined;
    return this.pendingIncomingPeers.delete(peer) || isRequested;
  }

  close(): void {
    this.pendingIncomingPeers.clear();
    this.failures.clear();
  }

  private async initialize(dialog: Dialog): Promise<void> {
    const { hub } = this;
    const { identity } = hub;
    const { conversation } = dialog;
    const { publicKey: peer, pairEpoch } = dialog.contact;
    const isCurrent = () =>
      !hub.closed && hub.identity === identity && hub.dialogs.get(peer) === dialog && !hub.blocked.has(peer);
    const assertPaired = () => assertPairWritable(identity!.publicKey, peer, pairEpoch);
    try {
      await conversation.load();
      if (!isCurrent()) return conversation.close();
      assertPaired();
      if (hub.seen.readAt(peer) === undefined) {
        // What is loaded for the first time, with nothing announced as unread, was read before such marks were kept.
        hub.seen.noteRead(peer, hub.alerts.remembered(peer)?.text ? 0 : latestReceipt(dialog.messages));
        // At once: otherwise the next start would take for read what comes now, right before the app is killed.
        hub.saveLocal().catch(() => {});
      }
      await conversation.connectServer(hub.url, undefined, true, hub.instance);
      if (!isCurrent()) return conversation.close();
      assertPaired();
      dialog.initialized = true;
      this.failures.delete(dialog);
      if (hub.visiblePeer === peer) hub.markRead(peer);
      if (hub.alerts.rememberHomeMessageAlerts(peer)) hub.saveLocal().catch(() => {});
      // After a start one chat comes after the other: only who waits for this one needs to see it at once.
      if (this.request?.peer === peer || hub.visiblePeer === peer) hub.emit();
      else hub.emitSoon();
    } catch (failure) {
      if (isCurrent()) {
        this.failures.set(dialog, Date.now());
        dialog.error = failureText(failure, 'Не удалось открыть сохранённую переписку.');
        hub.emit();
      }
      throw failure;
    }
  }

  /** Gives the next dialog to load each time it is called: what is urgent can change with every history that was loaded. */
  private dialogsByUrgency(): () => Dialog | undefined {
    const { hub } = this;
    const tried = new Set<Dialog>();
    const rest = hub.dialogs.values();
    const take = (dialog: Dialog | undefined) => {
      if (!dialog || tried.has(dialog) || !this.mayLoad(dialog)) return undefined;
      tried.add(dialog);
      return dialog;
    };
    return () => {
      for (const peer of this.pendingIncomingPeers) {
        const waiting = take(hub.dialogs.get(peer));
        if (waiting) return waiting;
      }
      if (isCallBeingSetUp(hub)) return undefined;
      const visible = hub.visiblePeer === undefined ? undefined : take(hub.dialogs.get(hub.visiblePeer));
      if (visible) return visible;
      for (let next = rest.next(); !next.done; next = rest.next()) {
        const other = take(next.value);
        if (other) return other;
      }
      return undefined;
    };
  }

  private async loadAll(first: Dialog, next: () => Dialog | undefined): Promise<void> {
    const { hub } = this;
    for (let dialog: Dialog | undefined = first; dialog && !hub.closed; dialog = next()) {
      // The dialog shows why it failed, and its chat alone is without a history.
      await this.initializeDialog(dialog).catch(() => {});
      const { publicKey: peer } = dialog.contact;
      const isReady = !hub.closed && dialog.initialized && hub.dialogs.get(peer) === dialog;
      // Its messages wait at the server.
      if (isReady && this.pendingIncomingPeers.delete(peer)) hub.wakeInbox();
    }
  }
}

function isCallBeingSetUp({ calls: { current } }: HydratingHub): boolean {
  return current !== undefined && liveCall(current) && current.phase !== 'active';
}
