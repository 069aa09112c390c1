/*
 * Draws the card of what can be done with one message: a row of emoji, a column of actions, a
 * footer with actions side by side, and a line for an error. It keeps no state: the caller hands
 * in the actions, the present reaction, `busy` and `error`, and hears of presses through `run` and
 * `onReact`. Nothing here closes the card after a press, so that is up to those handlers. Column
 * and footer draw their actions with the same `ActionRow`, so fading and the colour of danger
 * follow one rule in both.
 */
import { Fragment } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { REACTIONS, type ReactionValue } from '@/model/messages/reactions';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

/**
 * The order in the array is the order on the screen. The title is also the key of the row in its
 * list and what a screen reader says, so two equal titles would confuse React as well as the user.
 */
export type MessageAction = {
  /** Translated. No two actions of a menu have the same. */
  title: string;
  /**
   * It is handed to the row as the press handler itself, so at run time it gets the press event,
   * which this type hides. A function with an optional parameter would find the event there.
   */
  run: () => void;
  icon: IconName;
  danger?: boolean;
  /**
   * The row keeps its place, faded and deaf to presses.
   */
  disabled?: boolean;
  /** It and all that follow stand side by side below the others. */
  separate?: boolean;
};

type MessageContextMenuProps = {
  actions: readonly MessageAction[];
  /** The own one; pressing it again is told too. */
  reaction?: ReactionValue | undefined;
  /**
   * Without it the emoji can still be pressed, but nothing happens; `showReactions` is what hides
   * them.
   */
  onReact?: (emoji: ReactionValue) => void;
  /**
   * Locks the emoji and the actions together, whatever an action says of itself.
   */
  busy: boolean;
  /**
   * An empty string stands for no error, and then no notice is drawn.
   */
  error: string;
  showReactions?: boolean;
};

/** What can be done with a message, under the emoji that one can answer with. It stands in its caller's window. */
export function MessageContextMenu({
  actions,
  reaction,
  onReact,
  busy,
  error,
  showReactions = true,
}: MessageContextMenuProps) {
  // Only the first mark counts. With five actions and the mark on the fourth, `split` is 3: the
  // first three go into the column, the last two into the footer, even if the fifth has no mark.
  const firstSeparate = actions.findIndex(action => action.separate);
  // `findIndex` gives -1 when nothing is marked, and `slice(0, -1)` would lose the last action.
  // With the length instead, the column takes everything and the footer isn't drawn. A mark on the
  // first action gives 0, and the column is empty.
  const split = firstSeparate < 0 ? actions.length : firstSeparate;
  // Only the colour: a border shows just where a style also gives it a width, so the first cell of
  // the footer has no line on its left.
  const line = { borderColor: colors.line };
  return (
    <View style={[styles.card, { backgroundColor: colors.surface }]}>
      {showReactions && (
        <View style={[styles.reactions, line]}>
          {REACTIONS.map(emoji => (
            <Pressable
              key={emoji}
              accessibilityRole="button"
              accessibilityLabel={t('Реакция ') + emoji}
              {...pressedProps(emoji === reaction)}
              disabled={busy}
              onPress={() => onReact?.(emoji)}
              style={({ pressed }) => [
                styles.reaction,
                busy && styles.faded,
                emoji === reaction
                  ? { backgroundColor: colors.blueLight }
                  : pressed && { backgroundColor: colors.search },
              ]}
            >
              <SectionText style={{ fontSize: uiSize(26) }}>{emoji}</SectionText>
            </Pressable>
          ))}
        </View>
      )}
      {actions.slice(0, split).map((action, index) => (
        <Fragment key={action.title}>
          {index > 0 && <View style={[styles.divider, { backgroundColor: colors.line }]} />}
          <ActionRow action={action} busy={busy} />
        </Fragment>
      ))}
      {split < actions.length && (
        <View style={[styles.footer, line]}>
          {actions.slice(split).map((action, index) => (
            <View key={action.title} style={[styles.cell, line, index > 0 && { borderLeftWidth: 1 }]}>
              <ActionRow action={action} busy={busy} isInFooter />
            </View>
          ))}
        </View>
      )}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={[styles.error, { color: colors.red }]}>
          {error}
        </TransientNotice>
      )}
    </View>
  );
}

/**
 * The title takes the free width and so pushes the icon to the far edge. In the footer the later
 * styles win: a least height of 40 in place of 38, and text of 16 in place of 17, before scaling.
 */
function ActionRow({
  action,
  busy,
  isInFooter = false,
}: {
  action: MessageAction;
  busy: boolean;
  isInFooter?: boolean;
}) {
  const isDisabled = busy || !!action.disabled;
  const color = action.danger ? colors.red : colors.ink;
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={action.title}
      disabled={isDisabled}
      onPress={action.run}
      style={({ pressed }) => [
        styles.row,
        isInFooter && styles.footerRow,
        isDisabled && styles.faded,
        pressed && { backgroundColor: colors.blueLight },
      ]}
    >
      <SectionText style={[styles.title, { color }, isInFooter && { fontSize: uiSize(16) }]}>
        {action.title}
      </SectionText>
      <Icon name={action.icon} size={18} color={color} />
    </Pressable>
  );
}

/**
 * `overflow` on the card cuts the background of a pressed row to the round corners. The sizes here
 * are worked out once, when the module loads; those written inside the components, at each render.
 */
const styles = StyleSheet.create({
  card: { borderRadius: uiSize(18), overflow: 'hidden' },
  reactions: {
    flexDirection: 'row',
    justifyContent: 'space-between',
    paddingHorizontal: uiSize(6),
    paddingVertical: uiSize(5),
    borderBottomWidth: 1,
  },
  reaction: {
    width: uiSize(44),
    height: uiSize(40),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(20),
  },
  faded: { opacity: 0.5 },
  divider: { height: 1, marginHorizontal: uiSize(14), opacity: 0.45 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: uiSize(38),
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(4),
  },
  footerRow: { minHeight: uiSize(40) },
  title: { flex: 1, fontSize: uiSize(17), lineHeight: uiSize(23) },
  footer: { flexDirection: 'row', borderTopWidth: 1 },
  cell: { flex: 1 },
  error: { paddingHorizontal: uiSize(14), paddingVertical: uiSize(8), fontSize: uiSize(15) },
});
