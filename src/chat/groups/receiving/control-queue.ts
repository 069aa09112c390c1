import { setIdleTimeout } from '@/basics/idle-timeout';
import { statusOf } from '@/net/api/client/request-errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupControl } from '../conversation/history-record';
import { tellFailure } from '../hub/running-pass';

export const controlQueueOperations = {
  /** Sends what waits of all kinds, and goes on with files that are to be fetched. */
  async flush(this: GroupConversation): Promise<void> {
    if (this.readOnly) return;
    this.startPendingMedia();
    this.kickPending();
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
    if (await hub.storage.legacyRecoveryCancelled(publicKey, `${historyKey}:control:${control.id}`)) continue;
    chat.assertSending();
    try {
      await sendControl(chat, control, passed);
    } catch (failure) {
      if (!isRefusal(failure)) throw failure;
    }
  }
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
    await replaceControl(chat, control, sent);
    await chat.submit(sent);
  }
  await removeControl(chat, sent);
}

/** A receipt whose author has left the group. */
function answersNobody({ summary }: GroupConversation, { kind, data }: GroupControl): boolean {
  return kind === 'receipt' && !summary.members.some(({ publicKey }) => publicKey === data.targetAuthor);
}

function replaceControl(chat: GroupConversation, old: GroupControl, next: GroupControl): Promise<void> {
  const replace = (control: GroupControl) => (control.id === old.id ? next : control);
  return chat.serial(() => chat.change(record => ({ ...record, controls: record.controls.map(replace) })));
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
