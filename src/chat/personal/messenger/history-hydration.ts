import { canReceiveForegroundMessages, messagePresenceVisible } from '@/android/reception/reception-state';
import { liveCall } from '@/calls/state/call-state';
import { assertPairWritable } from '@/core/storage/history/pair-state';
import type { Dialog } from './dialog';
import type { Messenger } from './messenger';
import { latestReceipt } from './read-marks';

const RETRY_MS = 7000;
const READY_CHECK_MS = 250;
const READY_CHECKS = 40;

export const historyHydrationOperations = {
  /** Loads the chat's history and connects the chat. Fails with the load's failure, which the dialog then shows. */
  initializeDialog(this: Messenger, dialog: Dialog): Promise<void> {
    if (dialog.initialized) return Promise.resolve();
    const running = this.historyStarts.get(dialog);
    if (running) return running;
    const start = initialize(this, dialog).finally(() => this.historyStarts.delete(dialog));
    this.historyStarts.set(dialog, start);
    return start;
  },

  /** Loads the histories that are still missing, one after the other, the most urgent first. Nothing when none is due. */
  hydrateDialogs(this: Messenger): Promise<void> | undefined {
    if (this.closed || this.server !== 'online') return undefined;
    startForegroundHistory(this);
    if (this.historyWork) return this.historyWork;
    const next = dialogsByUrgency(this);
    const first = next();
    if (!first) return undefined;
    this.historyWork = loadAll(this, first, next).finally(() => {
      this.historyWork = undefined;
    });
    return this.historyWork;
  },

  /** A screen opens this chat: its history comes first, until the returned function is called. */
  prioritizeChatHistory(this: Messenger, peer: string): () => void {
    const isNew = this.chatHistoryRequest?.peer !== peer;
    const request = { peer };
    this.chatHistoryRequest = request;
    startForegroundHistory(this);
    if (isNew) this.refreshOpenedNativeChat(peer);
    return () => {
      if (this.chatHistoryRequest === request) this.chatHistoryRequest = undefined;
    };
  },

  /** Asks for the secure messages of a chat that was just opened. */
  refreshOpenedNativeChat(this: Messenger, peer: string): void {
    if (this.closed || !this.identity || !messagePresenceVisible() || !canReceiveForegroundMessages()) return;
    if (this.isCalling || this.blocked.has(peer)) return;
    this.secureInboxWake = true;
    this.wakeInbox('personal');
  },

  async readyDialog(this: Messenger, peer: string): Promise<Dialog> {
    this.wake();
    for (let check = 0; !this.closed && !this.blocked.has(peer); check++) {
      const dialog = this.dialogs.get(peer);
      if (dialog?.initialized) return dialog;
      if (check === READY_CHECKS) throw new Error('Переписка ещё подключается. Попробуйте снова.');
      await new Promise(resolve => setTimeout(resolve, READY_CHECK_MS));
    }
    throw new Error('Контакт недоступен.');
  },
};

function startForegroundHistory(hub: Messenger): void {
  if (hub.foregroundHistory || hub.closed || hub.server !== 'online') return;
  if (!hub.chatHistoryRequest || !messagePresenceVisible() || hub.isCalling) return;
  const dialog = hub.dialogs.get(hub.chatHistoryRequest.peer);
  if (!dialog || !mayLoad(hub, dialog) || hub.historyStarts.has(dialog)) return;
  hub.foregroundHistory = hub
    .initializeDialog(dialog)
    .catch(() => {})
    .finally(() => {
      hub.foregroundHistory = undefined;
      startForegroundHistory(hub);
    });
}

/** A history that failed to load is left alone for a while. */
export function mayLoad(hub: Messenger, dialog: Dialog): boolean {
  const failure = hub.historyFailures.get(dialog) ?? Number.NEGATIVE_INFINITY;
  // A clock that was set back must not keep the chat closed until it has caught up.
  const age = Math.abs(Date.now() - failure);
  return !dialog.initialized && !hub.blocked.has(dialog.contact.publicKey) && age >= RETRY_MS;
}

async function initialize(hub: Messenger, dialog: Dialog): Promise<void> {
  const { identity } = hub;
  const { conversation } = dialog;
  const { publicKey: peer, pairEpoch } = dialog.contact;
  const isCurrent = () =>
    !hub.closed && hub.identity === identity && hub.dialogs.get(peer) === dialog && !hub.blocked.has(peer);
  const assertPaired = () => assertPairWritable(identity!.publicKey, peer, pairEpoch);
  try {
    await conversation.initialize();
    if (!isCurrent()) return conversation.close();
    assertPaired();
    if (!hub.reads.has(peer)) {
      // What is loaded for the first time, with nothing announced as unread, was read before such marks were kept.
      hub.reads.set(peer, hub.alerts.remembered(peer)?.text ? 0 : latestReceipt(dialog.messages));
      // At once: otherwise the next start would take for read what comes now, right before the app is killed.
      hub.saveLocal().catch(() => {});
    }
    await conversation.connectServer(hub.url, undefined, true, hub.instance);
    if (!isCurrent()) return conversation.close();
    assertPaired();
    dialog.initialized = true;
    hub.historyFailures.delete(dialog);
    if (hub.visiblePeer === peer) hub.markRead(peer);
    if (hub.alerts.rememberHomeMessageAlerts(peer)) hub.saveLocal().catch(() => {});
    // After a start one chat comes after the other: only who waits for this one needs to see it at once.
    if (hub.chatHistoryRequest?.peer === peer || hub.visiblePeer === peer) hub.emit();
    else hub.emitSoon();
  } catch (failure) {
    if (isCurrent()) {
      hub.historyFailures.set(dialog, Date.now());
      dialog.error = textOf(failure as Error);
      hub.emit();
    }
    throw failure;
  }
}

/** A damaged record fails in the parser, whose words are for developers. */
function textOf(failure: Error): string {
  const isForPeople = failure.message && !(failure instanceof SyntaxError);
  return isForPeople ? failure.message : 'Не удалось открыть сохранённую переписку.';
}

/** Gives the next dialog to load each time it is called: what is urgent can change with every history that was loaded. */
function dialogsByUrgency(hub: Messenger): () => Dialog | undefined {
  const tried = new Set<Dialog>();
  const rest = hub.dialogs.values();
  const take = (dialog: Dialog | undefined) => {
    if (!dialog || tried.has(dialog) || !mayLoad(hub, dialog)) return undefined;
    tried.add(dialog);
    return dialog;
  };
  return () => {
    if (hub.server !== 'online') return undefined;
    for (const peer of hub.pendingIncomingPeers) {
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

function isCallBeingSetUp({ activeCall }: Messenger): boolean {
  return activeCall !== undefined && liveCall(activeCall) && activeCall.phase !== 'active';
}

async function loadAll(hub: Messenger, first: Dialog, next: () => Dialog | undefined): Promise<void> {
  for (let dialog: Dialog | undefined = first; dialog && !hub.closed; dialog = next()) {
    // The dialog shows why it failed, and its chat alone is without a history.
    await hub.initializeDialog(dialog).catch(() => {});
    const { publicKey: peer } = dialog.contact;
    const isReady = !hub.closed && dialog.initialized && hub.dialogs.get(peer) === dialog;
    // Its messages wait at the server.
    if (isReady && hub.pendingIncomingPeers.delete(peer)) hub.wakeInbox();
  }
}
