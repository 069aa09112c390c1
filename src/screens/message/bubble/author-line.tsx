import { useContext } from 'react';
import { Pressable } from 'react-native';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { MessageMediaActionContext } from '../press/media-actions';

type AuthorLineProps = { name: string; color: string | undefined; onPress: (() => void) | undefined };

/** Who wrote a group message; a press opens what can be done with them. */
export function AuthorLine({ name, color = colors.blue, onPress }: AuthorLineProps) {
  const message = useContext(MessageMediaActionContext);
  return (
    <Pressable
      accessibilityRole={onPress && 'button'}
      disabled={!onPress}
      onPressIn={message?.beginPress}
      onLongPress={message?.open}
      onPress={event => {
        event.stopPropagation();
        if (!message?.suppressShort()) onPress?.();
      }}
    >
      <SectionText numberOfLines={1} style={{ fontSize: chatUiSize(13), fontWeight: '700', color }}>
        {name}
      </SectionText>
    </Pressable>
  );
}
