/*
 * Draws a strip in the chat that announces activities with news and leads into them. The caller
 * supplies the items, colours and wording; the strip itself keeps just whether its list is
 * unfolded. A press on the head either opens the one item or folds the list, and a press on a
 * listed row opens that item. Both ways of opening go through the same function, which folds the
 * list and then calls the caller.
 */
import { type ReactNode, useState } from 'react';
import { Image, Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';

/** Something that people do together, in which others have done something new. */
export type ToolActivityItem = { entry: ToolEntry; topic: () => string; unread: number };

type ActivityStripProps = {
  /**
   * An empty array makes the strip vanish. The order given is the order of the rows.
   */
  items: readonly ToolActivityItem[];
  label: string;
  /**
   * Drawn ahead of the label, in the head row.
   */
  art?: ReactNode;
  /**
   * The accent colours the dot, arrow, counts and placeholder icon; the line colour serves both
   * the outer border and the dividers between rows.
   */
  look: { paper: string; ink: string; line: string; accent: string };
  onOpen: (entry: ToolEntry) => void;
};

/** Leads to what is new: a single thing opens at once, several are listed first. */
export function ActivityStrip({ items, label, art, look, onOpen }: ActivityStripProps) {
  // Kept while the strip draws nothing, as long as it stays mounted.
  const [isExpanded, setExpanded] = useState(false);
  // Has to come after the hook above, since React needs the same hooks on each draw. It also
  // guarantees the items[0]! used by the head's press.
  if (!items[0]) return null;
  const isList = items.length > 1;
  const open = ({ entry }: ToolActivityItem) => {
    // Folds first, so that somebody who comes back to the chat finds the strip closed and not the
    // list they chose from.
    setExpanded(false);
    onOpen(entry);
  };
  const ink = { color: look.ink };
  // A single item leaves aria-expanded undefined, because its press opens something and unfolds
  // nothing. The list needs both conditions: if two items shrink to one while unfolded, the rows
  // disappear and the head opens the remaining item directly. Topics are functions and are called
  // only as their rows are drawn.
  return (
    <View style={[styles.box, { backgroundColor: look.paper, borderColor: look.line }]}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={label}
        aria-expanded={isList ? isExpanded : undefined}
        onPress={() => (isList ? setExpanded(!isExpanded) : open(items[0]!))}
        style={styles.head}
      >
        {art}
        <SectionText numberOfLines={1} style={[styles.text, styles.bold, ink]}>
          {label}
        </SectionText>
        <View style={[styles.dot, { backgroundColor: look.accent }]} />
        <SectionText style={[styles.arrow, { color: look.accent }]}>↗</SectionText>
      </Pressable>
      {isList && isExpanded && (
        <ScrollView keyboardShouldPersistTaps="handled" style={styles.list}>
          {items.map(item => (
            <Pressable
              key={entryKey(item.entry)}
              accessibilityRole="button"
              onPress={() => open(item)}
              style={[styles.row, { borderColor: look.line }]}
            >
              <Picture entry={item.entry} color={look.accent} />
              <SectionText numberOfLines={1} style={[styles.text, ink]}>
                {item.topic()}
              </SectionText>
              <SectionText style={[styles.bold, { color: look.accent }]}>{`+${item.unread}`}</SectionText>
            </Pressable>
          ))}
        </ScrollView>
      )}
    </View>
  );
}

function Picture({ entry: { message }, color }: { entry: ToolEntry; color: string }) {
  // An entry of words alone gets no picture and no placeholder, so its topic starts at the row's
  // left edge.
  if (!message.attachment) return null;
  // The delivery may be absent; the empty object lets the destructuring pass and leaves the
  // preview undefined.
  const { preview } = message.attachment.delivery ?? {};
  return preview ? (
    <Image source={{ uri: preview }} style={styles.photo} />
  ) : (
    <Icon name="photo" size={30} color={color} />
  );
}

/**
 * The head and the rows keep a fixed minimum height of 44, unlike the measures that go through
 * chatUiSize.
 */
const styles = StyleSheet.create({
  box: {
    marginHorizontal: chatUiSize(12),
    marginBottom: chatUiSize(8),
    borderWidth: 1,
    borderRadius: chatUiSize(16),
    overflow: 'hidden',
  },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(8),
    minHeight: 44,
    paddingHorizontal: chatUiSize(12),
  },
  text: { flex: 1, fontSize: chatUiSize(14) },
  bold: { fontSize: chatUiSize(14), fontWeight: '700' },
  dot: { width: chatUiSize(8), height: chatUiSize(8), borderRadius: chatUiSize(4) },
  arrow: { fontSize: chatUiSize(17) },
  list: { maxHeight: chatUiSize(160) },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(10),
    minHeight: 44,
    paddingHorizontal: chatUiSize(12),
    borderTopWidth: 1,
  },
  photo: { width: chatUiSize(30), height: chatUiSize(30), borderRadius: chatUiSize(7) },
});
