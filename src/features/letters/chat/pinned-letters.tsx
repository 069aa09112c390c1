/*
 * Keeps the letters that wait to be opened at the head of the chat. A single one shows as its
 * card; several shrink to a badge with their number, which unfolds a scrolling list of cards. The
 * strip is also the viewport by which its cards are judged to be seen, and one glint value runs
 * over the lone card or the badge, whichever is there.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { useWindowSize } from '@/platform/window-frame';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { EnvelopeViewport } from '@/ui/theme/envelope-viewport';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { EnvelopeGlint, useEnvelopeGlint } from './glint';
import { SupportChatCard } from './letter-card';

type PinnedChatEnvelopesProps = {
  letters: readonly SocialLetter[];
  /** What the contact is called. */
  name: string;
  /** The chat is in front of the user. */
  isVisible: boolean;
};

/** The letters of a contact that wait to be opened, at the head of the chat. */
export function PinnedChatEnvelopes({ letters, name, isVisible }: PinnedChatEnvelopesProps) {
  const { height } = useWindowSize();
  // The cards are measured against this strip, so one that lies below its lower edge in a long
  // list isn't seen until it is scrolled up.
  const room = useRef<View>(null);
  const [isExpanded, setExpanded] = useState(false);
  const isList = letters.length > 1;
  const canExpand = isList && isVisible;
  useEffect(() => {
    // Folds the list when the chat goes out of sight or fewer than two letters are left, so that
    // it doesn't come back unfolded.
    if (!canExpand) setExpanded(false);
  }, [canExpand]);
  // Stands before the early return because hooks have to run in the same order in each render.
  // Without letters it just stays at rest.
  const glint = useEnvelopeGlint(isVisible && letters.length > 0);
  // With `covers` at 0, a single open media viewer is enough to hold back the marks. The memo
  // matters: a new object in each render would restart the timer of each card's watcher.
  const viewport = useMemo(() => ({ ref: room, enabled: isVisible, covers: 0 }), [isVisible]);
  if (!letters[0]) return null;
  // Only a lone card carries the glint; in a list the badge has it.
  const card = (letter: SocialLetter) => (
    <SupportChatCard key={socialLetterRef(letter)} letter={letter} news="received" name={name}>
      {!isList && <EnvelopeGlint progress={glint} />}
    </SupportChatCard>
  );
  // While the list is folded its cards aren't mounted, so the badge alone marks no letter as seen.
  // Unfolded, the list takes at most 0.27 of the window's height, 189 of 700, or less if
  // chatUiSize(216) is smaller, and scrolls beyond that.
  return (
    <EnvelopeViewport value={viewport}>
      <View ref={room} collapsable={false} testID="pinned-letters" style={styles.strip}>
        {isList && (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={`${t('Ваши конверты')}: ${letters.length}`}
            aria-expanded={isExpanded}
            onPress={() => setExpanded(!isExpanded)}
            style={looks.badge}
          >
            <SectionText style={looks.mark}>✉</SectionText>
            <SectionText style={looks.count}>{letters.length}</SectionText>
            <EnvelopeGlint progress={glint} />
          </Pressable>
        )}
        {!isList && card(letters[0])}
        {isList && isExpanded && (
          <ScrollView
            keyboardShouldPersistTaps="handled"
            style={{ maxHeight: Math.min(chatUiSize(216), 0.27 * height), maxWidth: chatUiSize(330) }}
            contentContainerStyle={styles.list}
          >
            {letters.map(card)}
          </ScrollView>
        )}
      </View>
    </EnvelopeViewport>
  );
}

/**
 * The fixed minHeight keeps the badge large enough for a finger at a small chat scale, and the
 * hidden overflow clips the glint to its round shape.
 */
const looks = themedStyles(() => ({
  badge: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'flex-start',
    gap: chatUiSize(8),
    minHeight: 44,
    paddingHorizontal: chatUiSize(14),
    borderWidth: 1,
    borderColor: colors.line,
    borderRadius: chatUiSize(22),
    overflow: 'hidden',
    backgroundColor: colors.surface,
  },
  mark: { fontSize: chatUiSize(20), color: colors.blue },
  count: { fontSize: chatUiSize(16), fontWeight: '700', color: colors.ink },
}));

const styles = StyleSheet.create({
  strip: { gap: chatUiSize(6), paddingHorizontal: chatUiSize(12), paddingVertical: chatUiSize(4) },
  list: { gap: chatUiSize(6) },
});
