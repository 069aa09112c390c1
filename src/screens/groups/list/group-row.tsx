/*
 * Draws one pressable row for a group chat: avatar with unread badge, title, a line of status or
 * last message, and the time. What changes while the list is open comes from the hub's
 * conversation for that group; the record in the props gives the id, photo and members. The
 * selector boils the conversation down to a count, one message and a title, and secondLine turns
 * the group and that message into the muted text. Pressing the row hands the group's id to the
 * caller, which does the opening.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { groupLifecycleLabel } from '@/chat/groups/members/access';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { attachmentLabel } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { previewText } from '@/model/activities/packet-text';
import { textForReader } from '@/model/activities/quotes';
import { type Group, groupTitle } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { clockTime } from '@/screens/message/bubble/meta-line';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { Icon } from '@/ui/kit/icons/icon';
import { Avatar } from '@/ui/kit/people/avatar';
import { CountBadge } from '@/ui/kit/text/count-badge';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { memo } from '@/ui/theme/look';
import { colors } from '@/ui/theme/themed-styles';

type GroupRowProps = {
  group: Group;
  onOpen: (groupId: string) => void;
  /** The hint for beginners points at this one. */
  isExample: boolean;
};

/** A common chat in the list: what was said there last, and how much is unread. Drawn again only when that changes. */
export const GroupRow = memo(function GroupRow({ group, onOpen, isExample }: GroupRowProps) {
  // The hook is called for every row, since hooks can't be conditional; isExample is passed along
  // to tell which row the hint belongs to.
  const target = useTutorialTarget('group', isExample);
  const { id, photo } = group;
  // While there is no hub or no conversation, the row still draws: unread falls back to 0 and last
  // is undefined, which also hides the clock and the time.
  const { unread, last, title } = useGroups(({ hub }) => {
    const chat = hub?.conversations.get(id);
    return {
      unread: chat?.unread ?? 0,
      last: chat?.messages.findLast(message => !message.deleted && !chat.isSilentActivity(message)),
      title: groupTitle(group, hub?.publicKey ?? ''),
    };
  });
  return (
    <Pressable
      ref={target}
      accessibilityRole="button"
      accessibilityLabel={t('Открыть общий чат: {0}', [title])}
      {...hintProps(unread ? t('Непрочитанных сообщений: ') + unread : undefined)}
      onPress={() => onOpen(id)}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <View>
        <Avatar name={title} photo={photo} size={uiSize(52)} />
        <CountBadge count={unread} label={t('Непрочитанных сообщений: ')} />
      </View>
      <View style={styles.words}>
        <SectionText numberOfLines={1} style={[styles.title, { color: colors.ink }]}>
          {title}
        </SectionText>
        <View style={styles.said}>
          {last?.status === 'pending' && <Icon name="clock" size={14} color={colors.muted} />}
          <SectionText numberOfLines={1} style={[styles.line, { color: colors.muted }]}>
            {secondLine(group, last)}
          </SectionText>
        </View>
      </View>
      {last && <SectionText style={[styles.time, { color: colors.muted }]}>{clockTime(last.time)}</SectionText>}
    </Pressable>
  );
});

/**
 * The order decides what wins. A lifecycle label hides even a fresh message, and voice is tested
 * before attachment, so a message with both reads as a voice message. With no label and no
 * message, a group of 3 shows its member count, 3.
 */
function secondLine(group: Group, last: GroupMessage | undefined): string {
  const label = groupLifecycleLabel(group);
  if (label) return t(label);
  if (!last) return t('Участников: {0}', [group.members.length]);
  if (last.voice) return t('Голосовое сообщение');
  if (last.attachment) return previewText(attachmentLabel(last.attachment));
  return previewText(textForReader(last));
}

/**
 * Made once when the module loads, so the theme's colours are not here but are read during
 * drawing. The flex of words takes the free width, and flexShrink lets a long line be cut instead
 * of pushing the time out.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(14),
    minHeight: uiSize(72),
    paddingHorizontal: uiSize(18),
  },
  pressed: { opacity: 0.6 },
  words: { flex: 1, gap: uiSize(3) },
  title: { fontSize: uiSize(17), fontWeight: '600' },
  said: { flexDirection: 'row', alignItems: 'center', gap: uiSize(4) },
  line: { flexShrink: 1, fontSize: uiSize(14) },
  time: { alignSelf: 'flex-start', marginTop: uiSize(16), fontSize: uiSize(12) },
});
