import { isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { CALL_DECLINED, CALL_ENDED, CALL_OVER } from '@/calls/state/call-ends';
import { liveCall } from '@/calls/state/call-state';
import type { NativeCallTerminal } from '@/calls/state/system-calls';
import { t } from '@/core/i18n/language';
import type { Messenger } from '../messenger/messenger';

export const nativeCallEndOperations = {
  /**
   * Ends here, and at the server, a call that the phone's call service has ended. Fails when the server doesn't know of it
   * yet: then it is to be told again.
   */
  async endNativeCall(this: Messenger, terminal: NativeCallTerminal): Promise<void> {
    const { api, identity } = this;
    if (this.closed || !api || !identity) throw new Error('Нет подключения для завершения звонка.');
    if (terminal.owner !== identity.publicKey) throw new Error('Звонок принадлежит другому профилю.');
    const { session, peer, instance, terminalReason } = terminal;
    const liveDialog = () => {
      const dialog = this.dialogs.get(peer);
      return dialog?.call.session === session && liveCall(dialog.call) ? dialog : undefined;
    };

    const talking = liveDialog();
    if (talking?.call.phase === 'active' && instance === this.instance && terminalReason === 'ended') {
      // The two must not hear each other until the server has answered. What it is told below releases the call, too.
      this.calls.endForService(session, () => {
        talking.conversation.calls.hangup(CALL_ENDED).catch(() => {});
      });
    }
    const reply = await api.nativeCallEnd(session, peer, terminalReason, instance);
    assertOpen(this);
    if (!isRecord(reply) || reply.allowed !== true) {
      liveDialog()?.conversation.calls.leaveToOther(CALL_OVER);
      await this.saveLocal();
      return assertOpen(this);
    }
    const reason = (reply.reason ?? terminalReason) === 'declined' ? CALL_DECLINED : CALL_ENDED;
    await liveDialog()
      ?.conversation.calls.hangup(reason)
      .catch(() => {});
    assertOpen(this);
    recordEnd(this, terminal, reason);
    await this.saveLocal();
    assertOpen(this);
    this.emit();
  },
};

function assertOpen({ closed }: Messenger): void {
  if (closed) throw new Error('Профиль изменился.');
}

/** What the list of calls says already stays, unless the user has declined the call. */
function recordEnd(hub: Messenger, terminal: NativeCallTerminal, reason: string): void {
  const { session, peer, incoming = true, video = false } = terminal;
  const { contact, call } = hub.dialogs.get(peer) ?? {};
  const known = hub.callLog.entries.find(entry => entry.id === session && entry.peer === peer) ?? {
    id: session,
    peer,
    name: contact?.name ?? t('Контакт'),
    time: sharedTime(),
    incoming,
    video,
    reason,
    duration: 0,
  };
  hub.callLog.recordCallLog({
    ...known,
    video: known.video || video || (call?.session === session && call.video === true),
    reason: reason === CALL_DECLINED ? reason : known.reason,
  });
}
