import type { Conversation } from '@/chat/personal/conversation/conversation';
import { t } from '@/core/i18n/language';
import type { ChatMessage } from '@/model/messages/message-records';
import { useContactFileActions } from '@/screens/actions/files/contact-files';
import type { ContactFileAction } from '@/screens/actions/files/file-actions';
import { useHub } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { ChatFileEntry } from './chat-files';
import type { ChatFileHost } from './use-file-archive';

const noMessages: readonly ChatMessage[] = [];

type PersonalFilesProps = {
  peer: string;
  conversation: Conversation | undefined;
  /** Of the chat, live or stored; undefined while they are being read. */
  messages: readonly ChatMessage[] | undefined;
  /** Why they can't be read, translated. */
  error: string;
  /** Shows a message in the chat. Fails with a text for the user when it is gone. */
  onLocate: (message: ChatMessage) => void;
  onForward: (messages: readonly ChatMessage[]) => void;
};

/** What a personal chat does for the list of its files. */
export function usePersonalFiles(props: PersonalFilesProps): ChatFileHost {
  const { peer, conversation, messages, onLocate, onForward } = props;
  const runtime = useHub(hub => hub);
  const actions = useContactFileActions({
    peer,
    owner: runtime?.publicKey,
    runtime,
    source: conversation,
    messages: messages ?? noMessages,
    enabled: messages !== undefined,
    onLocate,
    onForward,
  });
  const error = props.error || (actions.error && t(actions.error));
  return {
    messages: messages && actions.ready ? messages : noMessages,
    removedFileKeys: actions.removed,
    filesLoading: !actions.ready && !error,
    filesError: error,
    fileNotice: actions.notice,
    onFileAction: useSteadyHandler((action: ContactFileAction, files: readonly ChatFileEntry[]) =>
      actions.act(action, messagesOf(files)),
    ),
    onDeleteFiles: useSteadyHandler((files: readonly ChatFileEntry[]) => actions.remove(messagesOf(files))),
    onPrepareFile: useSteadyHandler((file: ChatFileEntry) => actions.onPrepare(file.message as ChatMessage)),
    onPrepareFiles: useSteadyHandler((files: readonly ChatFileEntry[]) => actions.onPrepareFiles(messagesOf(files))),
  };
}

const messagesOf = (files: readonly ChatFileEntry[]) => files.map(({ message }) => message as ChatMessage);
