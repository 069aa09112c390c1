import { isRecord } from '@/basics/record-checks';
import { type CallState, liveCall } from '@/calls/state/call-state';
import type { NativeCallTerminal } from '@/calls/state/system-calls';
import { t } from '@/core/i18n/language';
import type { Messenger } from '../messenger/messenger';

const ENDED = 'Звонок завершён';
const DECLINED = 'Вы отклонили звонок';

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
    const dialog = this.dialogs.get(peer);
    const ownCall = () => (dialog?.call.session === session ? dialog.call : undefined);
    const isLive = () => liveCall(ownCall() ?? { phase: 'idle' });

    if (instance === this.instance && terminalReason === 'ended' && ownCall()?.phase === 'active') {
      // The two must not hear each other until the server has answered. What it is told below releases the call, too.
      this.endingNativeSession = session;
      dialog!.conversation.hangup(ENDED).catch(() => {});
      this.endingNativeSession = undefined;
    }
    const reply = await api.nativeCallEnd(session, peer, terminalReason, instance);
    assertOpen(this);
    if (!isRecord(reply) || reply.allowed !== true) {
      if (isLive()) dialog!.conversation.dismiss('Звонок уже завершён');
      await this.saveLocal();
      return assertOpen(this);
    }
    const reason = (reply.reason ?? terminalReason) === 'declined' ? DECLINED : ENDED;
    if (isLive()) await dialog!.conversation.hangup(reason).catch(() => {});
    assertOpen(this);
    recordEnd(this, terminal, reason, ownCall());
    await this.saveLocal();
    assertOpen(this);
    this.emit();
  },
};

function assertOpen({ closed }: Messenger): void {
  if (closed) throw new Error('Профиль изменился.');
}

/** What the list of calls says of a call already stays, unless the user has declined it. */
function recordEnd(
  hub: Messenger,
  { session, peer, incoming = true, video = false }: NativeCallTerminal,
  reason: string,
  call?: CallState,
): void {
  const known = hub.logs.find(entry => entry.id === session && entry.peer === peer);
  const name = hub.dialogs.get(peer)?.contact.name ?? t('Контакт');
  const entry = known ?? { id: session, peer, name, time: Date.now(), incoming, video, reason, duration: 0 };
  hub.recordCallLog({
    ...entry,
    video: entry.video || video || call?.video === true,
    reason: reason === DECLINED ? DECLINED : entry.reason,
  });
}
