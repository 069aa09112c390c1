/*
 * Chooses what covers a personal chat: the clean copy, the forward picker, or a focus window with
 * the menu or the deletion question, in this order. The state lives in the actions, and the
 * buttons call back into them. Whether messages can be deleted for all follows from who sent them,
 * with no question to the server first, and the text explains what each choice does.
 */
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import type { ChatMessage } from '@/model/messages/message-records';
import { awaitsPersonalDelivery } from '@/model/messages/tombstones';
import { CleanCopyOverlay } from '@/screens/actions/forward/clean-copy-forward';
import { ForwardPicker } from '@/screens/actions/forward/forward-picker';
import { MessageDeletionMenu } from '@/screens/actions/shared/deletion-menu';
import { MessageFocusPreview } from '@/screens/actions/shared/focus-preview';
import { FocusWindow } from '@/screens/actions/shared/focus-window';
import { MessageMenu } from '@/screens/actions/shared/message-menu';
import type { MessageActions } from './message-actions';

type MessageActionOverlaysProps = { actions: MessageActions; contact: Contact };

/** What lies over a personal chat while something is done with its messages. */
export function MessageActionOverlays({ actions, contact }: MessageActionOverlaysProps) {
  const { work, menu, forwarding, close } = actions;
  const deleting = actions.deletion.messages;
  // A single message to be deleted is previewed like that of the menu. Several have no preview,
  // and the question only gets their count.
  const shown = menu ?? (deleting?.length === 1 ? deleting[0] : undefined);
  if (forwarding.cleanCopy.request) return <CleanCopyOverlay forward={forwarding.cleanCopy} />;
  if (forwarding.current) return <ForwardPicker actions={actions} from={{ kind: 'peer', id: contact.publicKey }} />;
  // Past this check `deleting` is set whenever `menu` isn't, which `deleting!` below relies on.
  if (!menu && !deleting) return null;
  // The window gets a title only for a deletion. The preview leaves out the delivery status in the
  // support chat.
  return (
    <FocusWindow
      isOwn={shown?.from === 'me'}
      busy={work.isBusy}
      onClose={close}
      title={deleting && t('Удалить сообщения?')}
      preview={
        shown && (
          <MessageFocusPreview
            key={shown.id}
            message={shown}
            peerKey={contact.publicKey}
            peerName={contact.name}
            showDeliveryStatus={contact.service !== 'support'}
          />
        )
      }
    >
      {menu ? (
        <MessageMenu actions={actions} message={menu} reaction={actions.ownReaction} />
      ) : (
        <DeletionMenu actions={actions} messages={deleting!} />
      )}
    </FocusWindow>
  );
}

function DeletionMenu({ actions, messages }: { actions: MessageActions; messages: readonly ChatMessage[] }) {
  const { canDeleteForAll, work, deletion } = actions;
  // `canDeleteForAll` goes to the menu and to the text alike, so the explanation matches the
  // choices.
  return (
    <MessageDeletionMenu
      count={messages.length}
      canDeleteForAll={canDeleteForAll}
      busy={work.isBusy}
      error={work.error}
      detail={deletionDetail(messages, canDeleteForAll)}
      onAll={() => void deletion.confirm('all')}
      onMe={() => void deletion.confirm('me')}
      onCancel={actions.close}
    />
  );
}

function deletionDetail(messages: readonly ChatMessage[], canDeleteForAll: boolean): string {
  // One message that awaits delivery is enough for this text, even if the others have arrived.
  // With 3 messages, 1 of them waiting and 1 from the other side, just the part about deleting on
  // this device is shown.
  if (messages.some(awaitsPersonalDelivery)) {
    const here = t(
      '«У меня» удалит сообщения с этого устройства. После подключения Rivu отменит доставку ваших сообщений, которые ещё ждут на сервере.',
    );
    const there = t(
      '«У всех» также удалит уже доставленные сообщения у собеседника после подключения в обновлённой версии Rivu.',
    );
    return canDeleteForAll ? `${here} ${there}` : here;
  }
  // Nothing awaits delivery here. If somebody else's message is among the chosen ones, the text
  // first says why deleting for all isn't possible.
  return canDeleteForAll
    ? t('У меня — только на этом устройстве. У всех — также у собеседника после подключения в обновлённой версии Rivu.')
    : `${t('Удалить у всех можно только свои сообщения.')} ${t('У меня — только на этом устройстве.')}`;
}
