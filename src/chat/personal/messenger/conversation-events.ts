import { recordBadgeDelivery } from '@/android/push/badge/delivered-list';
import { canReceiveForegroundMessages } from '@/android/reception/reception-state';
import { emptyCall } from '@/calls/state/call-state';
import type { Contact } from '@/model/contacts/contact-record';
import { mediaV2Runtime } from '../../media/runtime/native-runtime';
import { mediaWireCrypto } from '../../media/transfer/packet-crypto';
import { noteUntold } from '../calls/untold-ends';
import { Conversation } from '../conversation/conversation';
import type { ConversationHooks } from '../conversation/hooks';
import { waitForLists } from '../polling/server-state';
import { changeCall, recordMissedCall, reserveIncomingCall } from './call-events';
import type { Dialog } from './dialog';
import { announceLetter, showMessages } from './message-events';
import type { Messenger } from './messenger';

/** The hub's side of a new chat, whose history is still to be loaded. */
export function createDialog(hub: Messenger, contact: Contact): Dialog {
  const dialog: Dialog = {
    contact,
    conversation: new Conversation(
      hub.identity!,
      contact.publicKey,
      contact.mode,
      hooksOf(hub, contact.publicKey, () => dialog),
    ),
    messages: [],
    status: '',
    call: { ...emptyCall },
    error: '',
    audioBlocked: false,
    unread: 0,
    initialized: false,
  };
  return dialog;
}

function hooksOf(hub: Messenger, peer: string, dialog: () => Dialog): ConversationHooks {
  const identity = hub.identity!;
  const show = (news: Partial<Pick<Dialog, 'status' | 'offer' | 'error' | 'audioBlocked'>>) => {
    const shown = dialog();
    const names = Object.keys(news) as (keyof typeof news)[];
    if (names.every(name => shown[name] === news[name])) return;
    Object.assign(shown, news);
    hub.emit();
  };
  return {
    mayAsk: () => waitForLists(hub),
    messages: messages => showMessages(hub, dialog(), messages),
    status(status) {
      // Before the chat is open nobody sees it, and that it opens is news by itself.
      if (dialog().initialized) show({ status });
      else dialog().status = status;
    },
    offer: offer => show({ offer }),
    error: error => show({ error }),
    audioBlocked: audioBlocked => show({ audioBlocked }),
    call: call => changeCall(hub, dialog(), call),
    missed: (...call) => recordMissedCall(hub, dialog(), ...call),
    untold: (session, end) => noteUntold(hub, session, end),
    reserveIncoming: offer => reserveIncomingCall(hub, dialog(), offer),
    socialReceived: letter => announceLetter(hub, dialog(), letter),
    canReadIncomingText: () => dialog().initialized && hub.isForegroundChat(peer),
    canReceiveMessage: canReceiveForegroundMessages,
    async processed(id) {
      // The file of a message comes long after its envelope, which then no longer stands in the way of others.
      hub.knownEnvelopes.settle({ sender: peer, id });
      await recordBadgeDelivery(identity, `p:${peer}:${id}`);
      await hub.savedRecord.writes;
      // Once the server knows that a message has arrived, nobody else tells the home screen of it.
      if (hub.alerts.hasUnsaved) await hub.saveLocal();
    },
    ...mediaWireCrypto(identity, peer),
    // The support's server reads files alone.
    mediaV2: () => (dialog().contact.service === 'support' ? undefined : mediaV2Runtime()),
  };
}
