import { setIdleTimeout } from '@/basics/idle-timeout';
import { sharedTime } from '@/basics/shared-time';
import { createSingleFlight } from '@/basics/single-flight';
import { statusOf } from '@/net/api/client/request-errors';
import type { GroupCore } from '../conversation/group-core';
import type { GroupControl } from '../conversation/history-record';
import { canConfirm } from '../conversation/secure-road';
import { tellFailure } from '../hub/running-pass';
import { MOST_IN_CONTROL } from '../receiving/control-data';
import { submit } from '../sending/submit';

/** Receipts, reactions and deletions on their way out. They are stored with what they tell of, as the `controls` of the chat. */
export class WaitingChanges {
  private readonly runs = createSingleFlight<void>();
  private wake?: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly chat: GroupCore) {}

  /** Sends what waits. Whoever calls meanwhile gets the same run. */
  async flushControls(): Promise<void> {
    if (this.chat.readOnly) return;
    await this.runs('', () => runControls(this.chat));
  }

  /** `flushControls` soon, once for many calls. */
  deferSecureFlush(): void {
    const { chat } = this;
    const { hub } = chat;
    if (this.wake !== undefined || chat.closed || hub.closed || chat.readOnly) return;
    this.wake = setIdleTimeout(() => {
      this.wake = undefined;
      this.flushControls().catch(failure => {
        if (chat.closed) return;
        tellFailure(chat, failure);
        hub.emit();
      });
    });
  }

  /** Forgets a `deferSecureFlush` whose time hasn't come. */
  stop(): void {
    clearTimeout(this.wake);
    this.wake = undefined;
  }
}

/**
 * What was sent leaves the queue together, for that of a large group is a long text. If the app ends before that, the server gets
 * it again, and knows it; but over a slow network, too, a short run of the app has to get on.
 */
const GONE_AFTER_MS = 2000;

/** Sends the controls in their order. One that the server refuses doesn't hold up those behind it. */
async function runControls(chat: GroupCore): Promise<void> {
  const { hub, publicKey, historyKey } = chat;
  if (!chat.controls.length || !(await canConfirm(chat))) return;
  const passed = new Set<string>();
  const gone = new Set<string>();
  let written = performance.now();
  const isCancelled = ({ id }: GroupControl) =>
    hub.storage.legacyRecoveryCancelled(publicKey, `${historyKey}:control:${id}`);
  try {
    for (;;) {
      const control = chat.controls.find(({ id }) => !passed.has(id));
      if (gone.size && (!control || performance.now() - written > GONE_AFTER_MS)) {
        await removeControls(chat, gone);
        gone.clear();
        written = performance.now();
        // Whoever has added one meanwhile waits for this run.
        continue;
      }
      if (!control) break;
      passed.add(control.id);
      chat.assertSending();
      if (await isCancelled(control)) continue;
      chat.assertSending();
      try {
        gone.add(await sendControl(chat, await joinDelivered(chat, control, passed, isCancelled), passed));
      } catch (failure) {
        if (!isRefusal(failure)) throw failure;
      }
    }
  } finally {
    if (gone.size) await removeControls(chat, gone);
  }
}

/**
 * Puts one receipt in the place of all that tell the author of `control` what has arrived. After a day without the app there are
 * hundreds, and a reaction would wait behind them for minutes.
 */
async function joinDelivered(
  chat: GroupCore,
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

/** Gives the id of the control for which nothing is left to do. */
async function sendControl(chat: GroupCore, control: GroupControl, passed: Set<string>): Promise<string> {
  try {
    await submit(chat, control);
    return control.id;
  } catch (failure) {
    if (statusOf(failure) !== CONFLICT) throw failure;
    await chat.hub.syncGroups();
    chat.assertSending();
    if (answersNobody(chat, control)) return control.id;
    const { kind, messageId, time, data } = control;
    const anew = (await chat.packetWire(kind, messageId, time, data)) as GroupControl;
    passed.add(anew.id);
    await replaceControls(chat, new Set([control.id]), anew);
    await submit(chat, anew);
    return anew.id;
  }
}

/** A receipt whose author has left the group. Where the server has an archive, the user's other devices learn from it, too. */
function answersNobody({ hub, summary }: GroupCore, { kind, data }: GroupControl): boolean {
  const isForAuthorAlone = hub.protocol === 1 && kind === 'receipt';
  return isForAuthorAlone && !summary.members.some(({ publicKey }) => publicKey === data.targetAuthor);
}

/** `next` gets the place of the first. */
function replaceControls(chat: GroupCore, old: ReadonlySet<string>, next: GroupControl): Promise<void> {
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

function removeControls(chat: GroupCore, ids: ReadonlySet<string>): Promise<void> {
  return chat.serial(() =>
    chat.change(record => {
      const controls = withoutControls(record.controls, ids);
      return controls === record.controls ? record : { ...record, controls };
    }),
  );
}

/** The list itself when none of the controls is in it. */
export function withoutControls(controls: readonly GroupControl[], ids: ReadonlySet<string>): readonly GroupControl[] {
  const left = controls.filter(({ id }) => !ids.has(id));
  return left.length === controls.length ? controls : left;
}

/** The server has looked at the control and doesn't want it. Too many requests, or a lost sign-in, say nothing of it. */
function isRefusal(failure: unknown): boolean {
  const status = statusOf(failure);
  return status !== undefined && status >= 400 && status < 500 && ![401, 403, 408, 425, 429].includes(status);
}
