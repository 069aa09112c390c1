import { type ReactNode, useEffect, useReducer, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import type { Size } from '@/basics/fitted-size';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { isGoneForGood } from '@/screens/media/resource/media-resource';
import { usePictureOf } from '@/screens/message/media/loaded-media';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { fetchFileAgain, useMessageFile } from '../../media/message-file';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointUnavailablePanel } from './unavailable';

/** A photo that is here: `onError` says that it can't be drawn. */
export type LoadedPhoto = { url: string; ratio: number | undefined; onError: () => void };

type MessagePhotoProps = {
  chat: OpenChat;
  message: AnyMessage;
  /** The small picture of it isn't enough. */
  isLarge?: boolean;
  /** How large it will be drawn, where that is known: so nothing moves when it comes. */
  size?: Size;
  /** Told whether the photo can't be had, now or ever again. */
  onGone?: ((isGone: boolean, isForGood: boolean) => void) | undefined;
  onBack: () => void;
  children: (photo: LoadedPhoto) => ReactNode;
};

/** The photo of a message, and what stands in its place as long as it isn't here. */
export function MessagePhoto({ chat, message, isLarge = false, size, onGone, onBack, children }: MessagePhotoProps) {
  const { muted } = usePhotoPointLook();
  const [attempt, tryAgain] = useReducer((count: number) => count + 1, 0);
  const [broken, setBroken] = useState<readonly string[]>([]);
  const { resource, error } = useMessageFile(chat, message, attempt);
  const small = usePictureOf(resource, false);
  const whole = resource?.url;
  // Where one of them can't be drawn, the other one does.
  const choices = isLarge ? [whole, small] : small ? [small, whole] : [];
  const url = choices.find(each => each && !broken.includes(each));
  const isGone = !url && (error !== undefined || broken.length > 0);
  const isForGood = isGoneForGood(error);
  const tellGone = useSteadyHandler(() => onGone?.(isGone, isForGood));
  // biome-ignore lint/correctness/useExhaustiveDependencies: told when that changes
  useEffect(tellGone, [isGone, isForGood]);
  if (isGone && isForGood) {
    return <PhotoPointUnavailablePanel detail={t(error!)} onBack={isLarge ? onBack : undefined} />;
  }
  if (isGone) {
    const retry = () => {
      setBroken([]);
      fetchFileAgain(chat, message);
      tryAgain();
    };
    return <PhotoPointUnavailablePanel onRetry={retry} onBack={onBack} />;
  }
  if (!url) {
    return (
      <View style={[styles.waiting, size ?? styles.high]}>
        <ActivityIndicator accessibilityLabel={t('Загружаем фото…')} color={muted} />
      </View>
    );
  }
  const onError = () => setBroken(known => [...known, url]);
  return children({ url, ratio: resource?.ratio, onError });
}

const styles = StyleSheet.create({
  waiting: { alignItems: 'center', justifyContent: 'center' },
  high: { minHeight: uiSize(160) },
});
