import { StyleSheet, type ViewProps } from 'react-native';
import { albumMessageStatus } from '@/core/formats/image-album';
import { t } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { PlainView } from '@/ui/kit/light/plain-view';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { sharedStyle } from '@/ui/theme/shared-style';
import { colors } from '@/ui/theme/themed-styles';
import { ClockText } from './clock-text';
import { MessageReceipt } from './message-ticks';

type SizeFunction = (size: number) => number;

const twoDigits = (number: number) => String(number).padStart(2, '0');

/** When a message was sent. All our languages write it so, and asking the system for it would take longer than drawing. */
export function clockTime(time: number): string {
  const date = new Date(time);
  return `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

type MetaLineProps = {
  message: AnyMessage;
  album: readonly AnyMessage[] | undefined;
  hasStatus: boolean;
  /** It lies on a picture, or on one large emoji. */
  isOnPicture: boolean;
  /** It stands below a map. */
  isLarge: boolean;
  size: SizeFunction;
  /** Puts it somewhere. */
  box?: ViewProps | undefined;
};

/** The time and what became of the message. */
export const MetaLine = memo(function MetaLine(props: MetaLineProps) {
  const { message, album, hasStatus, isOnPicture, isLarge, size, box } = props;
  const fontSize = size(isLarge ? 13 : 11);
  return (
    <PlainView
      {...box}
      style={[
        styles.row,
        sharedStyle({ gap: size(4) }),
        isOnPicture && [styles.plate, { paddingHorizontal: size(6) }],
        box?.style,
      ]}
    >
      <ClockText time={clockTime(message.time)} fontSize={fontSize} color={isOnPicture ? '#ffffff' : colors.muted} />
      {hasStatus && <MessageState message={message} album={album} isLarge={isLarge} size={size} />}
    </PlainView>
  );
});

/** The receipt of an own message, or why there is none. */
export function MessageState({
  message,
  album,
  isLarge = false,
  size,
}: Pick<MetaLineProps, 'message' | 'album' | 'size'> & Partial<Pick<MetaLineProps, 'isLarge'>>) {
  const isStopped = 'mediaV2SendCancelled' in message && !!message.mediaV2SendCancelled;
  if ((message.secureFailure || isStopped) && message.status === 'pending') {
    const isCancelled = message.secureFailure === 'cancelled';
    const label = isStopped
      ? 'Не доставлено'
      : isCancelled
        ? 'Отправка отменена. Копия сообщения сохранена.'
        : 'Доставка не подтверждена. Сообщение сохранено; чат закрыт или вы больше не участник.';
    return (
      <SectionText accessibilityLabel={t(label)} style={{ fontSize: size(11), color: colors.red }}>
        {t(isCancelled && !isStopped ? 'Отправка отменена' : 'Не доставлено')}
      </SectionText>
    );
  }
  const { status, readAt } = album ? albumMessageStatus(album) : message;
  // Nobody else was in the group yet: it counts as done with, and has reached nobody until somebody says so.
  const isForNobody =
    'recipients' in message && message.recipients?.length === 0 && !message.deliveredTo?.length && readAt === undefined;
  return (
    <MessageReceipt
      status={isForNobody && status === 'delivered' ? 'sent' : (status as AnyMessage['status'])}
      readAt={readAt}
      size={size(isLarge ? 14 : 13)}
    />
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'flex-end' },
  plate: { borderRadius: 9, backgroundColor: '#00000073' },
});
