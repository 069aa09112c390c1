import type { ReactElement } from 'react';
import type { View } from 'react-native';
import type { ChatMessage, GroupMessage } from '@/model/messages/message-records';
import { canMakeCleanCopies } from '@/native/clean-copy';
import type { AlbumTileBindings } from '@/screens/message/bubble/bubble-props';

type TileOptions<Message> = {
  /** Of the message. */
  key: string;
  actions: {
    open: (message: Message, preview?: () => void) => void;
    answer: (message: Message) => void;
    exit: () => void;
    cleanCopy: (message: Message) => void;
    measure: (key: string) => (view: View | null) => void;
  };
  canWrite: boolean;
  /** Shown while the photo still has to leave. */
  retry: ReactElement;
};

/** What can be done with one photo of an album: it is a message of its own. */
export function tileBindings<Message extends ChatMessage | GroupMessage>(
  photo: Message,
  { key, actions, canWrite, retry }: TileOptions<Message>,
): AlbumTileBindings {
  const isWaiting = photo.from === 'me' && photo.status === 'pending';
  return {
    measureRef: actions.measure(key),
    onOpen: preview => actions.open(photo, preview),
    onExit: actions.exit,
    ...(canWrite && { onReply: () => actions.answer(photo) }),
    ...(canWrite && canMakeCleanCopies() && { onCleanCopy: () => actions.cleanCopy(photo) }),
    ...(canWrite && isWaiting && { retryContent: retry }),
  };
}
