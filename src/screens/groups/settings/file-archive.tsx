/*
 * Lists the files of a group conversation and opens one of them in a window of its own. The list,
 * the preview and the actions all speak of file entries, while the group's actions want messages,
 * so each callback converts its entries on the way. Older messages are loaded by a button below
 * the list, and files found in them arrive through the files property from the parent.
 */
import { useMemo, useState } from 'react';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import type { GroupMessage } from '@/model/messages/message-records';
import type { ContactFileAction } from '@/screens/actions/files/file-actions';
import type { ChatFileEntry } from '@/screens/contact/files/chat-files';
import { ChatFileArchive } from '@/screens/contact/files/file-archive';
import { ContactFilePreview } from '@/screens/contact/files/file-preview';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { GroupWindow } from '../window/group-window';
import { useGroupFileActions } from './file-actions';

/**
 * The entries have to be built from this conversation's messages, because they are cast back to
 * group messages below.
 */
export type GroupFileArchiveProps = {
  chat: GroupConversation;
  /** Those that are still on this device. */
  files: readonly ChatFileEntry[];
  nameOf: (publicKey: string) => string;
  onLocate: (message: GroupMessage) => void;
  onForward: (messages: readonly GroupMessage[]) => void;
};

/** The files of a group, and the one that is looked at. */
export function GroupFileArchive({ chat, files, nameOf, onLocate, onForward }: GroupFileArchiveProps) {
  // The button for older messages swallows the rejection of loadOlder, so here a failed load
  // reaches the user only through the archive's error.
  const { messages, removed, hasOlder, isLoading, error } = useGroups(() => ({
    messages: chat.messages,
    removed: chat.removedMediaKeys,
    hasOlder: chat.archive.hasOlder,
    isLoading: chat.archive.isLoading,
    error: chat.archive.error,
  }));
  // Locating and forwarding are passed through to the parent. The notice that the actions give
  // back is shown within the list.
  const actions = useGroupFileActions(chat, onLocate, onForward);
  // Only the key is kept, not the entry, so the preview takes its data from the current list after
  // every change.
  const [openKey, setOpenKey] = useState<string>();
  // One that was deleted meanwhile isn't shown any longer.
  const file = useMemo(() => files.find(({ key }) => key === openKey), [files, openKey]);
  const close = () => setOpenKey(undefined);
  // The prefix marks the id as that of a group: id 'a1' gives 'group:a1'. List and preview must
  // get the same string, as both use it together with the same media source.
  const peer = `group:${chat.summary.id}`;
  return (
    <>
      <ChatFileArchive
        files={files}
        peer={peer}
        mediaSource={chat}
        messages={messages}
        removedFileKeys={removed}
        filesLoading={false}
        filesError=""
        fileNotice={actions.notice}
        onOpen={({ key }) => setOpenKey(key)}
        onFileAction={(action: ContactFileAction, chosen) => actions.act(action, messagesOf(chosen))}
        onDeleteFiles={chosen => actions.remove(messagesOf(chosen))}
        onPrepareFile={chosen => actions.onPrepare(messageOf(chosen))}
        onPrepareFiles={chosen => actions.onPrepareFiles(messagesOf(chosen))}
      />
      {hasOlder && (
        <Button compact secondary disabled={isLoading} onPress={() => void chat.archive.loadOlder().catch(() => {})}>
          {t(isLoading ? 'Загрузка…' : 'Загрузить предыдущие сообщения')}
        </Button>
      )}
      {error !== '' && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {t(error)}
        </SectionText>
      )}
      {file && (
        <GroupWindow compact title={file.name} onClose={close}>
          <ContactFilePreview
            file={file}
            peer={peer}
            mediaSource={chat}
            author={nameOf(messageOf(file).author)}
            onClose={close}
          />
        </GroupWindow>
      )}
    </>
  );
}

/**
 * The entry type is shared with other chats and knows less about its message. The cast holds
 * because the parent makes these entries from the group conversation.
 */
const messageOf = ({ message }: ChatFileEntry) => message as GroupMessage;
const messagesOf = (files: readonly ChatFileEntry[]) => files.map(messageOf);
