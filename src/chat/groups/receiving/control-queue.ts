import { setIdleTimeout } from '@/basics/idle-timeout';
import { sharedTime } from '@/basics/shared-time';
import { statusOf } from '@/net/api/client/request-errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupControl } from '../conversation/history-record';
import { withdrawUnanswered } from '../deletion/leftovers';
import { tellFailure } from '../hub/running-pass';
import { MOST_IN_CONTROL } from './control-data';

export const controlQueueOperations = {
  /** Sends what waits of all kinds, and goes on with files that are to be fetched. */
  async flush(this: GroupConversation): Promise<void> {
    if (this.readOnly) return;
    this.startPendingMedia();
    this.kickPending();
    await withdrawUnanswered(this);
    await this.flushReadMarkers();
    await this.flushControls();
  },

  async flushControls(this: GroupConversation): Promise<void> {
    if (this.readOnly) return;
    await this.runs('controls', () => runControls(this));
  },

  /** `flushControls` soon, once for many calls. */
  deferSecureFlush(this: GroupConversation): void {
    if (this.secureFlushWake !== undefined || this.closed || this.hub.closed || this.readOnly) return;
    this.secureFlushWake = setIdleTimeout(() => {
      this.secureFlushWake = undefined;
      this.flushControls().catch(failure => {
        if (this.closed) return;
        tellFailure(this, failure);
        this.hub.emit();
      });
    });
  },
};

/** Sends the controls in their order. One that the server refuses doesn't hold up those behind it. */
async function runControls(chat: GroupConversation): Promise<void> {
  const { hub, publicKey, historyKey } = chat;
  if (!chat.controls.length || !(await chat.canConfirm())) return;
  const passed = new Set<string>();
  for (;;) {
    const control = chat.controls.find(({ id }) => !passed.has(id));
    if (!control) break;
    passed.add(control.id);
    chat.assertSending();
    const isCancelled = ({ id }: GroupControl) =>
      hub.storage.legacyRecoveryCancelled(publicKey, `${historyKey}:control:${id}`);
    if (await isCancelled(control)) continue;
    chat.assertSending();
    try {
      await sendControl(chat, await joinDelivered(chat, control, passed, isCancelled), passed);
    } catch (failure) {
      if (!isRefusal(failure)) throw failure;
    }
  }
}

/**
 * Puts one receipt in the place of all that tell the author of `control` what has arrived. After a day without the app there are
 * hundreds, and a reaction would wait behind them for minutes.
 */
async function joinDelivered(
  chat: GroupConversation,
  control: GroupControl,
  passed: Set<string>,
  isCancelled: (control: GroupControl) => Promise<boolean>,
): Promise<GroupControl> {
  const { targetAuthor } = control.data;
  const isAlike = ({ kind, data }: GroupControl) =>
    kind === 'receipt' && data.stage === 'delivered' && data.targetAuthor === targetAuthor;
  if (!isAlike(control)) return control;
  const joined = new Set([control.id]);
  const ids = new Set(control.data.ids as string[]);
  for (const other of chat.controls) {
    const more = other.data.ids as string[];
    if (passed.has(other.id) || !isAlike(other) || ids.size + more.length > MOST_IN_CONTROL) continue;
    if (await isCancelled(other)) continue;
    joined.add(other.id);
    for (const id of more) ids.add(id);
  }
  if (joined.size === 1) return control;
  const said = { targetAuthor, ids: [...ids], stage: 'delivered' };
  const next = (await chat.packetWire('receipt', control.messageId, sharedTime(), said)) as GroupControl;
  passed.add(next.id);
  await replaceControls(chat, joined, next);
  return next;
}

/** The members have changed since the control was sealed. */
const CONFLICT = 409;

async function sendControl(chat: GroupConversation, control: GroupControl, passed: Set<string>): Promise<void> {
  let sent = control;
  try {
    await chat.submit(control);
  } catch (failure) {
    if (statusOf(failure) !== CONFLICT) throw failure;
    await chat.hub.syncGroups();
    chat.assertSending();
    if (answersNobody(chat, control)) return removeControl(chat, control);
    const { kind, messageId, time, data } = control;
    sent = (await chat.packetWire(kind, messageId, time, data)) as GroupControl;
    passed.add(sent.id);
    await replaceControls(chat, new Set([control.id]), sent);
    await chat.submit(sent);
  }
  await removeControl(chat, sent);
}

/** A receipt whose author has left the group. */
function answersNobody({ summary }: GroupConversation, { kind, data }: GroupControl): boolean {
  return kind === 'receipt' && !summary.members.some(({ publicKey }) => publicKey === data.targetAuthor);
}

/** `next` gets the place of the first. */
function replaceControls(chat: GroupConversation, old: ReadonlySet<string>, next: GroupControl): Promise<void> {
  return chat.serial(() =>
    chat.change(record => {
      const first = record.controls.find(({ id }) => old.has(id));
      const controls = record.controls.flatMap(control => {
        return control === first ? next : old.has(control.id) ? [] : control;
      });
      return { ...record, controls };
    }),
  );
}

function removeControl(chat: GroupConversation, { id }: Pick<GroupControl, 'id'>): Promise<void> {
  return chat.serial(() =>
    chat.change(record => {
      const controls = withoutControl(record.controls, id);
      return controls === record.controls ? record : { ...record, controls };
    }),
  );
}

/** The list itself when the control isn't in it. */
export function withoutControl(controls: readonly GroupControl[], id: string): readonly GroupControl[] {
  const left = controls.filter(control => control.id !== id);
  return left.length === controls.length ? controls : left;
}

/** The server has looked at the control and doesn't want it. Too many requests, or a lost sign-in, say nothing of it. */
function isRefusal(failure: unknown): boolean {
  const status = statusOf(failure);
  return status !== undefined && status >= 400 && status < 500 && ![401, 403, 408, 425, 429].includes(status);
}
