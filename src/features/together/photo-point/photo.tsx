/*
 * Draws the picture of a message in a clipped box and picks what stands in the box: a spinner
 * while there is neither a picture nor an error, then the picture, or a line of text once either
 * step has failed. The message's file feeds the picture hook, and a picture that cannot be drawn
 * reports back through local state.
 */
import { useState } from 'react';
import { ActivityIndicator, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { isGoneForGood } from '@/screens/media/resource/media-resource';
import { usePictureOf } from '@/screens/message/media/loaded-media';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useMessageFile } from '../media/message-file';
import { usePhotoPointLook } from './look/appearance';

type PhotoProps = { chat: OpenChat; message: AnyMessage; style?: StyleProp<ViewStyle>; testID?: string };

/** The photo of a message, cropped to its frame. */
export function Photo({ chat, message, style, testID }: PhotoProps) {
  const { paper, muted } = usePhotoPointLook();
  const { resource, error } = useMessageFile(chat, message);
  const picture = usePictureOf(resource, false);
  // Holds the picture that failed and not a mere flag, so another picture for the same message
  // gets its own try. At the start both are undefined, which is why `isGone` asks for a picture
  // before it compares them.
  const [broken, setBroken] = useState<string>();
  const isGone = error !== undefined || (picture !== undefined && picture === broken);
  return (
    <View testID={testID} style={[styles.frame, { backgroundColor: paper }, style]}>
      {isGone ? (
        <SectionText style={[styles.text, { color: muted }]}>
          {t(isGoneForGood(error) ? error! : 'Фото недоступно')}
        </SectionText>
      ) : picture ? (
        <LocalPicture uri={picture} label={message.attachment?.name} onFailure={() => setBroken(picture)} />
      ) : (
        <ActivityIndicator accessibilityLabel={t('Загружаем фото…')} color={muted} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  frame: { alignItems: 'center', justifyContent: 'center', overflow: 'hidden' },
  text: { padding: uiSize(12), fontSize: uiSize(14), textAlign: 'center' },
});
