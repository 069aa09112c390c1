import { type RefObject, useContext } from 'react';
import { StyleSheet, View } from 'react-native';
import { MessageMediaActionContext } from '@/screens/media/playback/media-actions';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { NativeChatVideo } from '@/screens/media/video/native-video';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { RoundVideoLength } from './media-frame';

type RoundMessageProps = {
  frame: RefObject<View | null>;
  uri: string;
  /** Its still, seen until the video is there. */
  poster: string | undefined;
  /** Opens it full screen, which says during a call why it isn't played. */
  onOpen: (() => void) | undefined;
};

/** Fills the circle of a video message: a tap plays it, a long press opens the menu of the message. */
export function RoundMessage({ frame, uri, poster, onOpen }: RoundMessageProps) {
  const message = useContext(MessageMediaActionContext);
  const isCovered = useMediaViewerVisible();
  const isCalling = useCallBusy();
  return (
    <View
      ref={frame}
      onStartShouldSetResponderCapture={() => {
        message?.beginPress();
        return false;
      }}
      style={StyleSheet.absoluteFill}
    >
      {poster && <LocalPicture uri={poster} />}
      <NativeChatVideo
        uri={uri}
        suspended={isCovered}
        onDuration={useContext(RoundVideoLength)}
        onLongPress={message?.selecting ? undefined : message?.open}
        onPressOverride={message?.selecting ? message.open : isCalling ? onOpen : undefined}
      />
    </View>
  );
}
