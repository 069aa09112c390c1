import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { resultWithin } from '@/basics/settles-within';
import { sharedTime } from '@/basics/shared-time';
import { CALL_DECLINED, CALL_ENDED, CALL_OVER } from '@/calls/state/call-ends';
import { type CallState, liveCall, unansweredEnd } from '@/calls/state/call-state';
import { endRinging } from '@/calls/state/system-call-reports';
import { failureText } from '@/core/i18n/failure-text';
import type { TogetherEnvelopeRef } from '@/model/messages/message-records';
import { changeCall } from '../messenger/call-events';
import type { Dialog } from '../messenger/dialog';
import type { Messenger } from '../messenger/messenger';
import { traced } from '../polling/traced-step';
import { newCallSession, tellMissed } from './conversation-calls';
import { noteUntold } from './untold-ends';

const ELSEWHERE = 'Звонок уже открыт на другом экране';
const NOT_STARTED = 'Не удалось начать звонок';
const UPGRADING = 'Готовим голосовой звонок…';

/** Whoever declines a call doesn't want to hear it any longer than this, however slow the server is. */
const DECLINING_MS = 2000;

/** A call that is to be placed. */
type Wish = Required<Pick<CallState, 'session' | 'voice' | 'video'>> & Pick<CallState, 'togetherEnvelope'>;

export const messengerCallsOperations = {
  /**
   * Calls a contact. Resolves when the call is on its way, or can't be placed now: the user has been told then. Fails with a
   * text for the user.
   */
  async call(
    this: Messenger,
    peer: string,
    voice = true,
    video = false,
    togetherEnvelope?: TogetherEnvelopeRef,
  ): Promise<void> {
    if (this.blocked.has(peer)) throw new Error('Контакт в чёрном списке.');
    if (video && !voice) throw new Error('Видеозвонок требует голосового соединения.');
    const { active, upgrading } = this.calls;
    if (upgrading) return;
    const dialog = this.dialogs.get(peer);
    if (active !== undefined) {
      const isWritten = dialog?.call.phase === 'active' && !dialog.call.voice;
      if (voice && isWritten && active === peer) return upgradeToVoice(this, dialog, video, togetherEnvelope);
      this.toast.say(active === peer ? 'Этот звонок уже открыт' : 'Сначала завершите текущий звонок');
      return this.emit();
    }
    if (this.server !== 'online') {
      throw new Error('Нет связи с сервером. Звонок станет доступен после подключения.');
    }
    if (!dialog?.initialized) throw new Error('Подключаем собеседника. Попробуйте через несколько секунд.');
    await placeCall(this, dialog, { session: newCallSession(), voice, video, togetherEnvelope });
  },

  /** Answers the call of a contact, unless another device of the user has, or the contact has given up. */
  async accept(this: Messenger, peer: string): Promise<void> {
    const dialog = this.dialogs.get(peer);
    const offer = dialog?.offer;
    if (!dialog || !offer) return;
    const { session } = offer;
    const isRinging = () =>
      isCallOf(this, dialog, session) &&
      this.calls.active === peer &&
      dialog.call.phase === 'incoming' &&
      dialog.offer === offer;
    if (!isRinging()) return;
    const reply = await traced('answer-reserve', () => this.api!.nativeCallReserve(session, peer));
    if (!isRinging()) return;
    if (isAllowed(reply)) return dialog.conversation.calls.accept(offer);
    const status = await this.api!.nativeCallStatus(session, peer).catch(() => undefined);
    if (!isRinging()) return;
    const end = unansweredEnd(status);
    if (end) endRinging(dialog, end);
    else dialog.conversation.calls.leaveToOther(ELSEWHERE);
  },

  /** Ends or declines the call with a contact. It has ended here even when that fails. */
  async hangup(this: Messenger, peer: string): Promise<void> {
    const dialog = this.dialogs.get(peer);
    if (this.closed || !dialog) return;
    this.calls.interrupt();
    const { call } = dialog;
    const { calls } = dialog.conversation;
    const { session } = call;
    if (!liveCall(call)) return;
    if (calls.call.session !== session) {
      // The server is still being asked for it.
      return changeCall(this, dialog, { ...call, phase: 'ended', reason: CALL_ENDED, endReason: 'cancelled' });
    }

    const isRinging = call.phase === 'incoming';
    const decline =
      isRinging && call.voice ? this.api!.nativeCallEnd(session, peer, 'declined', this.instance) : undefined;
    const isOver = decline && (await isRefused(decline));
    if (!isCallOf(this, dialog, session) || !liveCall(dialog.call)) return;
    if (isOver) return calls.leaveToOther(CALL_OVER);
    try {
      await calls.hangup(isRinging ? CALL_DECLINED : CALL_ENDED);
    } finally {
      if (isCallOf(this, dialog, session)) {
        dialog.call = { ...dialog.call, reason: CALL_ENDED };
        this.emit();
      }
    }
    if (decline && !isAllowed(await decline)) calls.leaveSignals(session);
  },

  /** Takes the call that has just ended unanswered off the screen. */
  dismissBusy(this: Messenger): void {
    this.calls.dismissBusy();
    this.emit();
  },
};

/** Whether the chat is still that of the contact, and its call still the one of this session. */
function isCallOf(hub: Messenger, dialog: Dialog, session: string): boolean {
  return !hub.closed && hub.dialogs.get(dialog.contact.publicKey) === dialog && dialog.call.session === session;
}

const isAllowed = (reply: unknown): boolean => isRecord(reply) && reply.allowed === true;

/** Whether the server says that there is nothing left to decline. Without an answer there is. */
async function isRefused(decline: Promise<unknown>): Promise<boolean> {
  const reply = await resultWithin(decline, DECLINING_MS).catch(() => undefined);
  return reply !== undefined && !isAllowed(reply);
}

async function placeCall(hub: Messenger, dialog: Dialog, wish: Wish): Promise<void> {
  const { publicKey: peer, name } = dialog.contact;
  const { session, voice, video, togetherEnvelope } = wish;
  const api = hub.api!;
  const isLatest = hub.calls.enter(peer);
  dialog.call = { phase: 'preparing', ...wish };
  hub.emit();
  const isCurrent = () => isLatest() && isCallOf(hub, dialog, session);
  const release = () => void api.releaseCall(session, hub.instance).catch(() => {});
  try {
    const claim = await api.claimCall(peer, session, hub.instance, togetherEnvelope);
    if (!isCurrent()) return release();
    if (!isRecord(claim) || claim.ok !== true) return refuseCall(hub, dialog, isRecord(claim) ? claim : {});
    if (voice) await hub.system?.begin(session, peer, name, video);
    if (!isCurrent()) return release();
    await dialog.conversation.calls.start(voice, session, video, togetherEnvelope);
  } catch (failure) {
    if (isCurrent()) {
      const reason = video ? failureText(failure, NOT_STARTED) : NOT_STARTED;
      dialog.call = { ...dialog.call, phase: 'ended', reason };
      hub.callLog.noteFailure(dialog);
    }
    release();
    throw failure;
  } finally {
    if (!liveCall(dialog.call)) hub.calls.leave(peer);
    hub.emit();
  }
}

/** The server has said no: one of the two is in a call already. */
function refuseCall(hub: Messenger, dialog: Dialog, { busy, party }: UnknownRecord): void {
  const { publicKey: peer, name } = dialog.contact;
  const { session, voice, video = false } = dialog.call;
  const isBusy = busy === true && party === 'peer';
  const reason = isBusy ? 'Абонент разговаривает' : party === 'self' ? ELSEWHERE : NOT_STARTED;
  dialog.call = { ...dialog.call, phase: 'ended', reason, ...(isBusy && { endReason: 'busy' }) };
  if (!isBusy || !voice) {
    hub.toast.say(reason);
    return;
  }
  hub.calls.noteBusy(peer, dialog.call);
  hub.callLog.recordCallLog({
    id: session,
    peer,
    name,
    time: sharedTime(),
    incoming: false,
    video,
    reason,
    duration: 0,
  });
  hub.saveLocal().catch(() => {});
  // They are talking, and have heard nothing of it.
  const { calls } = dialog.conversation;
  tellMissed(calls, dialog.call).catch(() => noteUntold(hub, session, 'missed'));
}

/** Ends the session in which the two write to each other, and calls. */
async function upgradeToVoice(
  hub: Messenger,
  dialog: Dialog,
  video: boolean,
  togetherEnvelope?: TogetherEnvelopeRef,
): Promise<void> {
  const peer = dialog.contact.publicKey;
  const { session } = dialog.call;
  const isLatest = hub.calls.interrupt();
  const endUpgrade = hub.calls.beginUpgrade(peer);
  hub.toast.say(UPGRADING);
  hub.emit();
  try {
    await dialog.conversation.calls.hangup('Переходим к голосовому звонку');
    await hub.api!.releaseCall(session, hub.instance);
    if (hub.closed || !isLatest() || hub.calls.active !== undefined) return;
    endUpgrade();
    await hub.call(peer, true, video, togetherEnvelope);
  } finally {
    endUpgrade();
    if (hub.toast.text === UPGRADING) hub.toast.say('');
    hub.emit();
  }
}
