import type { MessageStatus } from '@/core/formats/message-status';
import { t } from '@/core/i18n/language';
import { Circle, G, Path, Svg } from '@/ui/kit/icons/svg';
import { memo } from '@/ui/theme/look';
import { Ticks } from './ticks';

type MessageReceiptProps = {
  status: MessageStatus;
  readAt?: number | undefined;
  size?: number;
};

const ONE_TICK = ['M3 10.5 7.2 14.7 16.5 5.4'];
const TWO_TICKS = ['M2 10.5 6.2 14.7 15.5 5.4', 'M7 10.5 11.2 14.7 20.5 5.4'];

/** What became of an own message. */
export const MessageReceipt = memo(function MessageReceipt({ status, readAt, size = 14 }: MessageReceiptProps) {
  // Whoever has seen the card of a file may still wait for the file.
  const isRead = readAt !== undefined && status === 'delivered';
  const height = 1.4 * size;
  // As wide as the two ticks that it will become: else the text beside it wraps anew, and the whole chat jumps.
  const room = 1.2 * height;
  if (status === 'pending') return <Clock size={size} room={{ width: room, height }} />;
  const [label, color] = isRead
    ? [t('Прочитано'), '#28bb6a']
    : status === 'delivered'
      ? [t('Доставлено, не прочитано'), '#9ce5ac']
      : [t('Получено сервером, не доставлено'), '#f5c542'];
  const paths = isRead ? TWO_TICKS : ONE_TICK;
  const width = isRead ? room : height;
  return <Ticks label={label} color={color} paths={paths} width={width} height={height} before={room - width} />;
});

function Clock({ size, room }: { size: number; room: { width: number; height: number } }) {
  return (
    <Svg
      role="img"
      accessibilityLabel={t('Ждёт отправки')}
      width={size}
      height={size}
      viewBox="0 0 20 20"
      style={{ flexShrink: 0, marginLeft: room.width - size, marginVertical: (room.height - size) / 2 }}
    >
      <Circle cx={10} cy={10} r={7} fill="none" stroke="#24415266" strokeWidth={2.6} />
      <G fill="none" stroke="#ffffff" strokeWidth={1.8} strokeLinecap="round">
        <Circle cx={10} cy={10} r={7} />
        <Path d="M10 6v4l3 2" />
      </G>
    </Svg>
  );
}
