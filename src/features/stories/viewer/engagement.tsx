/*
 * The row below a status, in two forms: buttons to react to a contact's status, and counts of
 * views and reactions for an own one. Both ask storyEngagement when they appear and keep the
 * answer in local state. A reaction is sent first and marked afterwards, while the counts are
 * worked out from the list of viewers at each drawing. Failures become a line of text below the
 * row.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { refreshServerStories } from '@/chat/stories/refresh';
import { reactToStory, type StoryEngagementReport, storyEngagement } from '@/chat/stories/views';
import { t } from '@/core/i18n/language';
import { REACTIONS, type ReactionValue } from '@/model/messages/reactions';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { ViewerList } from './viewer-list';
import { onPicture } from './white-text';

type Story = { hub: Messenger; entry: ServerStoryEntry };

/** The six reactions to a contact's status. The own one can be taken back. */
export function StoryReactions({ hub, entry }: Story) {
  // Undefined until something is known, and the empty string once a reaction was taken back. The
  // two must stay apart, because the late answer in `read` may only fill in the undefined one.
  const [chosen, setChosen] = useState<ReactionValue>();
  /** The buttons stay as they are: one that is disabled loses the focus, and a browser gives it to the field below. */
  const isSending = useRef(false);
  const [error, setError] = useState('');
  const read = useSteadyHandler(async () => {
    try {
      const { myReaction } = await storyEngagement(hub, entry);
      // The user may have been quicker.
      setChosen(known => known ?? myReaction);
    } catch {
      // Its author may have deleted it: then it leaves the screen.
      await refreshServerStories(hub, entry.peer).catch(() => {});
      // Told even when the refresh goes well, for a status that is still there but whose reactions
      // couldn't be had.
      setError('Не удалось загрузить просмотры и реакции.');
    }
  });
  useEffect(() => void read(), [read]);
  const react = async (emoji: ReactionValue) => {
    // A second press before the server has answered is ignored, not queued. A ref is up to date at
    // once, while state would change only with the next drawing.
    if (isSending.current) return;
    // Pressing the chosen reaction again sends the empty one, which takes it back. Pressing
    // another replaces it without taking the first back separately.
    const reaction = emoji === chosen ? '' : emoji;
    isSending.current = true;
    setError('');
    try {
      await reactToStory(hub, entry, reaction);
      // Marked only once the request has gone through, so after a failure the earlier choice still
      // stands.
      setChosen(reaction);
    } catch {
      setError('Не удалось отправить реакцию.');
    }
    // Reached after success and failure alike, since the catch above swallows the error. Otherwise
    // one failed reaction would block all later presses.
    isSending.current = false;
  };
  return (
    <View>
      <View style={styles.reactions}>
        {REACTIONS.map(emoji => (
          <Pressable
            key={emoji}
            accessibilityRole="button"
            accessibilityLabel={t('Реакция: ') + emoji}
            {...pressedProps(emoji === chosen)}
            onPress={() => void react(emoji)}
            style={({ pressed }) => [styles.reaction, emoji === chosen && styles.chosen, pressed && styles.pressed]}
          >
            <SectionText style={styles.emoji}>{emoji}</SectionText>
          </Pressable>
        ))}
      </View>
      <Failure text={error} />
    </View>
  );
}

type StoryViewsProps = Story & {
  /**
   * Told true when the list of names opens or changes its reaction, and false when it closes.
   */
  onOpen: (isOpen: boolean) => void;
  /** What else stands in the row. */
  children: ReactNode;
};

/** Who has seen an own status, and what they think of it. */
export function StoryViews({ hub, entry, onOpen, children }: StoryViewsProps) {
  // Undefined until the first answer, which the row shows as a dash instead of a zero. A later
  // failure leaves the last report in place.
  const [report, setReport] = useState<StoryEngagementReport>();
  /** Whose names are listed: those with this reaction, or with the empty one everybody. */
  const [shown, setShown] = useState<ReactionValue>();
  const [error, setError] = useState('');
  const read = useSteadyHandler(async () => {
    try {
      setReport(await storyEngagement(hub, entry));
      setError('');
    } catch {
      setError('Не удалось загрузить просмотры и реакции.');
    }
  });
  useEffect(() => void read(), [read]);
  // Undefined closes the list, while the empty string opens it for everybody, so the checks
  // compare with undefined: a plain truth test would take "everybody" for closed. Opening also
  // asks for a fresh report, and the old one stays visible until it arrives.
  const show = (reaction: ReactionValue | undefined) => {
    setShown(reaction);
    onOpen(reaction !== undefined);
    if (reaction !== undefined) void read();
  };
  // Viewers with the reactions ❤, ❤, 👍 and none would give ❤ 2 and 👍 1, provided both are in
  // REACTIONS. The order is that of REACTIONS, not of the counts, and a reaction nobody chose gets
  // no button. Before the first report there are none at all.
  const counts = REACTIONS.map(emoji => ({
    emoji,
    count: report?.viewers.filter(({ reaction }) => reaction === emoji).length ?? 0,
  })).filter(({ count }) => count > 0);
  return (
    <View>
      {shown !== undefined && (
        <ViewerList
          viewers={report?.viewers}
          shown={shown}
          onRefresh={() => void read()}
          onClose={() => show(undefined)}
        />
      )}
      <View style={onPicture.row}>
        <ScrollView horizontal showsHorizontalScrollIndicator={false} contentContainerStyle={onPicture.row}>
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={t('Просмотры истории')}
            onPress={() => show('')}
            style={[onPicture.pill, onPicture.row]}
          >
            <Icon name="eye" size={20} color="#ffffff" />
            <SectionText style={[onPicture.text, styles.count]}>{report?.viewCount ?? '—'}</SectionText>
          </Pressable>
          {counts.map(({ emoji, count }) => (
            <Pressable
              key={emoji}
              accessibilityRole="button"
              accessibilityLabel={`${emoji}: ${count}`}
              onPress={() => show(emoji)}
              style={onPicture.pill}
            >
              <SectionText style={[onPicture.text, styles.count]}>{`${emoji} ${count}`}</SectionText>
            </Pressable>
          ))}
        </ScrollView>
        {children}
      </View>
      <Failure text={error} />
    </View>
  );
}

/**
 * Takes the untranslated text and translates it while drawing, so the state above holds the plain
 * key. An empty text takes up no room.
 */
function Failure({ text }: { text: string }) {
  if (!text) return null;
  return (
    <SectionText accessibilityRole="alert" style={[onPicture.small, onPicture.centred]}>
      {t(text)}
    </SectionText>
  );
}

/**
 * Every reaction has a transparent border from the start, so choosing one only colours it and
 * doesn't shift its neighbours. The radius of 23 is half the side of 46, which makes a circle.
 */
const styles = StyleSheet.create({
  reactions: { flexDirection: 'row', justifyContent: 'space-around' },
  reaction: {
    width: uiSize(46),
    height: uiSize(46),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: uiSize(2),
    borderColor: 'transparent',
    borderRadius: uiSize(23),
  },
  chosen: { borderColor: '#ffffff', backgroundColor: '#ffffff33' },
  pressed: { transform: [{ scale: 1.2 }] },
  emoji: { fontSize: uiSize(27), lineHeight: uiSize(34), color: '#ffffff' },
  count: { fontVariant: ['tabular-nums'] },
});
