/*
 * Draws the emoji below a message as a row of chips, in one form for a chat of two and another for
 * groups. The personal form derives its chips from the two people's choices and can't be pressed;
 * the group form gets finished counts and hands presses on. Both share `chipStyle` and
 * `ChipContent`, so own and pending reactions look alike in either. Presses on group chips also go
 * through the media action context, which lets a long press act on the whole message.
 */
import { useContext } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { type MessageReactions, REACTIONS, type ReactionValue } from '@/model/messages/reactions';
import { MessageMediaActionContext } from '@/screens/media/playback/media-actions';
import { PlainPress } from '@/ui/kit/light/plain-press';
import { WrappingRow } from '@/ui/kit/light/wrapping-row';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { ReactionCount } from './bubble-props';

/**
 * Given to the rows as their gap and to each chip as its bottom margin, so the two change
 * together.
 */
const GAP = chatUiSize(5);

type InsetProps = {
  /** What they stand below reaches the edges. */
  isInset?: boolean;
};

/** The emoji under a personal message, and who chose them. */
export function PersonalReactions({ reactions: { me, peer }, isInset }: { reactions: MessageReactions } & InsetProps) {
  // Filtering the fixed list keeps the order the same whoever chose first, and gives one chip when
  // both chose the same emoji. A value that isn't in `REACTIONS` gets no chip.
  const chosen = REACTIONS.filter(emoji => me?.emoji === emoji || peer?.emoji === emoji);
  if (!chosen.length) return null;
  return (
    <WrappingRow gap={GAP} style={[styles.row, isInset && styles.inset]}>
      {chosen.map(emoji => {
        const isMine = me?.emoji === emoji;
        // The same emoji from both makes one chip with the number 2; two different ones make two
        // chips without a number.
        const isBoth = isMine && peer?.emoji === emoji;
        // Waiting to be sent is told of the user's own choice alone; the other person's chip never
        // gets the mark.
        const isPending = isMine && !!me.pending;
        const who = t(isBoth ? 'вы и собеседник' : isMine ? 'вы' : 'собеседник');
        return (
          <View
            key={emoji}
            accessible
            accessibilityLabel={`${emoji}: ${who}${isPending ? t(', ожидает отправки') : ''}`}
            style={chipStyle(isMine)}
          >
            <ChipContent emoji={emoji} count={isBoth ? 2 : undefined} isPending={isPending} />
          </View>
        );
      })}
    </WrappingRow>
  );
}

type GroupReactionsProps = InsetProps & {
  reactions: readonly ReactionCount[];
  /**
   * When it is `undefined` the chips are disabled, long press included.
   */
  onPress: ((emoji: ReactionValue) => void) | undefined;
};

/** The emoji under a group message; a press tells who chose one. */
export function GroupReactions({ reactions, onPress, isInset }: GroupReactionsProps) {
  const message = useContext(MessageMediaActionContext);
  return (
    <WrappingRow gap={GAP} style={[styles.row, isInset && styles.inset]}>
      {reactions.map(({ emoji, count, mine, pending }) => (
        <PlainPress
          key={emoji}
          accessibilityRole="button"
          accessibilityLabel={`${emoji}: ${count}`}
          disabled={!onPress || message?.selecting}
          onPressIn={message?.beginPress}
          onLongPress={message?.open}
          onPress={event => {
            // Keeps the press from also reaching whatever pressable the chips stand in.
            event.stopPropagation();
            // `suppressShort()` can veto the short press. Without a context value the negation is
            // true, and the press counts.
            if (!message?.suppressShort()) onPress?.(emoji);
          }}
          style={chipStyle(mine)}
        >
          <ChipContent emoji={emoji} count={count} isPending={pending} />
        </PlainPress>
      ))}
    </WrappingRow>
  );
}

function ChipContent({ emoji, count, isPending }: { emoji: string; count: number | undefined; isPending: boolean }) {
  // The count is compared with `undefined`, not tested for truth: a bare `0` would otherwise be
  // drawn by the `&&`.
  return (
    <>
      <SectionText style={styles.emoji}>{emoji}</SectionText>
      {count !== undefined && <SectionText style={looks.count}>{count}</SectionText>}
      {isPending && <SectionText style={looks.pending}>◷</SectionText>}
    </>
  );
}

const chipStyle = (isMine: boolean) => [styles.chip, isMine ? looks.own : looks.plain];

/**
 * What depends on theme colours is made by a function here; `styles` below holds the layout, which
 * no theme changes.
 */
const looks = themedStyles(() => ({
  own: { backgroundColor: colors.blueLight, borderColor: colors.blue },
  plain: { backgroundColor: colors.blueLight, borderColor: colors.line },
  count: { fontSize: chatUiSize(12), color: colors.ink },
  pending: { fontSize: chatUiSize(12), color: colors.muted },
}));

const styles = StyleSheet.create({
  row: { marginTop: chatUiSize(4) },
  inset: { paddingHorizontal: chatUiSize(9), paddingBottom: chatUiSize(7) },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(4),
    marginBottom: GAP,
    paddingHorizontal: chatUiSize(7),
    paddingVertical: chatUiSize(2),
    borderWidth: 1,
    borderRadius: chatUiSize(14),
  },
  emoji: { fontSize: chatUiSize(18) },
});
