/*
 * Keeps what outlasts a single status: which one is selected, hold and sound, which ones failed,
 * and the words not yet sent. Pages send wishes to turn, which picks an entry and passes it to
 * show; show raises the visit count, and the new key mounts a fresh page. The header shares the
 * progress and words values with the page and uses the same turn. Failures and the kept flag live
 * in refs, because they matter only at the next decision and needn't cause a render.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { deleteServerStory } from '@/chat/stories/removals';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { adoptStorySession, storySessionBuffer } from '@/core/storage/cache/story-buffer';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { useScreenInsets } from '@/platform/window-frame';
import { useStoryKeyboard } from '@/screens/media/capture/story-keyboard';
import { useServerReturn } from '@/ui/kit/hooks/server-return';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { WordsChat } from '@/ui/kit/windows/unsent-words';
import { PendingStories } from '../pending-stories';
import { PillButton } from './pill-button';
import { Scrim } from './scrim';
import { StoryPage } from './story-page';
import { ViewerHead } from './viewer-head';
import { onPicture } from './white-text';
import type { Wish } from './wish';

export type StoryViewerProps = {
  hub: Messenger;
  /** Whose they are: a contact's key, or "me". */
  author: string;
  /** The oldest first. */
  entries: readonly ServerStoryEntry[];
  /**
   * Matters only while there is no entry to show.
   */
  isLoading: boolean;
  error: string;
  onRetry: () => void;
  /** Leaves for the composer. */
  onAdd: () => void;
  onClose: () => void;
};

/** Fills the screen with the statuses of one person, one after the other. */
export function NativeStoryViewer({
  hub,
  author,
  entries,
  isLoading,
  onRetry,
  onAdd,
  onClose,
  ...props
}: StoryViewerProps) {
  const insets = useScreenInsets();
  // An inset other than 0 replaces the bottom inset of the screen, which lifts the controls of the
  // page.
  const page = useStoryKeyboard(true);
  const isOwn = author === 'me';
  // An id and not an index, so the same status stays on screen when the list changes around it.
  const [selected, setSelected] = useState(entries[0]?.id);
  /** Rises whenever a status begins anew. */
  const [visit, setVisit] = useState(0);
  const [isHeld, setHeld] = useState(false);
  // Sound is off at first; the choice then holds for all statuses until the viewer closes.
  const [isMuted, setMuted] = useState(true);
  const [deletionError, setDeletionError] = useState('');
  const error = deletionError || props.error;
  /** Those that couldn't be shown, by their ids: they are passed over. */
  const failed = useRef(new Set<string>());
  /** The user writes about the one on screen, or is asked whether to delete it. */
  const isKept = useRef(false);
  const [{ progress, words, unsent }] = useState(() => ({
    progress: new Animated.Value(0),
    words: new Animated.Value(1),
    unsent: new Map<string, string>(),
  }));
  // Only a cleanup: it runs when the viewer goes, not between two statuses.
  useEffect(() => () => adoptStorySession(hub, []), [hub]);
  // Whoever leaves, is called, or writes about a status that goes, loses no words.
  const owner = isOwn ? undefined : hub.publicKey;
  // Memoized because the effect below depends on it: a new object at each render would run its
  // cleanup and leave unfinished words in the chat while the user is still typing. Own statuses
  // have no such chat.
  const chat = useMemo(
    () => (owner ? { publicKey: owner, target: `personal:${author}` as const } : undefined),
    [owner, author],
  );
  useEffect(() => {
    if (!chat) return;
    const address = { owner: chat.publicKey, target: chat.target };
    // Words dropped here aren't left a second time by the cleanup.
    const stop = composerDrafts.watch(address, () => unsent.clear());
    return () => {
      // Stopped first, so the words left below don't call back into this watcher.
      stop();
      // Blank texts are dropped and the rest joined line by line: "Lovely! " and "  " leave just
      // "Lovely!".
      const words = [...unsent.values()].map(text => text.trim()).filter(Boolean);
      if (!words.length) return;
      composerDrafts.leaveWords(address, words.join('\n'));
      hub.toast.say('Ваши слова ждут в поле сообщения чата.');
      hub.emit();
    };
  }, [hub, chat, unsent]);

  // If the selected id is gone from the list, or there was none at first, the first entry is
  // shown. An empty list gives no entry at all.
  const index = Math.max(
    0,
    entries.findIndex(({ id }) => id === selected),
  );
  const entry = entries[index];
  const show = ({ id }: ServerStoryEntry) => {
    // Whatever is shown gets a new chance and is marked again only if it fails again.
    failed.current.delete(id);
    setSelected(id);
    setHeld(false);
    setDeletionError('');
    // Changes the key of the page even when the id stays the same, so a single status can start
    // over.
    setVisit(visit + 1);
  };
  /** The others in the order in which they follow, and this one last. */
  const following = [...entries.slice(index + 1), ...entries.slice(0, index + 1)];
  // With A, B, C and B on screen, those that follow are C, A, B. Next takes C even if it failed,
  // while an advance takes the first that hasn't failed, which may be B itself. Previous wraps
  // around as well: at(-1) from the first entry is the last one.
  const turn = (wish: Wish) => {
    // Turning the page now would take away the field or the question the user is busy with.
    if (isKept.current) return;
    const chosen =
      wish === 'previous'
        ? entries.at(index - 1)
        : wish === 'next'
          ? following[0]
          : following.find(({ id }) => !failed.current.has(id));
    if (chosen) show(chosen);
    else setHeld(true);
  };
  // The entry is discarded before show mounts a new page, which asks the buffer for it again.
  // Without an entry only the list is retried.
  const retry = () => {
    if (entry) {
      storySessionBuffer(hub).discard(entry);
      show(entry);
    }
    onRetry();
  };
  useServerReturn(true, () => {
    // Read before the set is cleared, or the status on screen would never count as missing.
    const isMissing = entry && failed.current.has(entry.id);
    failed.current.clear();
    if (isMissing && !isKept.current) retry();
  });
  // Uses show directly, since turn refuses while the question is open. Deleting B of A, B, C moves
  // to C first; otherwise the viewer would fall back to A once B left the list. The last status
  // stays until its deletion has succeeded, and then the composer opens.
  const remove = async ({ id }: ServerStoryEntry) => {
    const isLast = entries.length === 1;
    if (!isLast) show(following[0]!);
    try {
      await deleteServerStory(hub, id);
      if (isLast) onAdd();
    } catch (failure) {
      // Shown on whichever status is on screen by then, and cleared by the next show.
      setDeletionError(failureText(failure));
    }
  };
  return (
    <WordsChat.Provider value={chat}>
      <SequencedModal animationType="fade" edgeToEdgeBarStyle="light-content" onRequestClose={onClose}>
        <View ref={page.ref} onLayout={page.onLayout} aria-modal style={styles.page}>
          {entry ? (
            <StoryPage
              key={`${visit} ${entry.id}`}
              hub={hub}
              entries={entries}
              index={index}
              isOwn={isOwn}
              error={error}
              isHeld={isHeld}
              isMuted={isMuted}
              unsent={unsent}
              progress={progress}
              words={words}
              inset={(page.inset || insets.bottom) + uiSize(8)}
              onWish={turn}
              onHold={() => setHeld(true)}
              onKeep={isWanted => {
                isKept.current = isWanted;
              }}
              onFailure={() => failed.current.add(entry.id)}
              onRetry={retry}
              onDelete={() => void remove(entry)}
              onFocus={page.reveal}
              onClose={onClose}
            />
          ) : (
            <View style={styles.empty}>
              <SectionText style={[onPicture.text, onPicture.centred]}>
                {isLoading ? t('Загрузка…') : error ? t(error) : t('Пока нет активных историй.')}
              </SectionText>
              {error !== '' && !isLoading && <PillButton label={t('Повторить загрузку')} onPress={retry} />}
              {isOwn && <PendingStories hub={hub} />}
            </View>
          )}
          <Animated.View style={[styles.head, { opacity: words, paddingTop: insets.top + uiSize(10) }]}>
            <Scrim edge="top" />
            <View style={onPicture.bar}>
              <ViewerHead
                author={author}
                count={entries.length}
                index={index}
                entry={entry}
                progress={progress}
                onStep={direction => turn(direction > 0 ? 'next' : 'previous')}
                isHeld={isHeld}
                onHold={() => setHeld(!isHeld)}
                isMuted={isMuted}
                onMute={() => setMuted(!isMuted)}
                onAdd={onAdd}
                onClose={onClose}
              />
            </View>
          </Animated.View>
        </View>
      </SequencedModal>
    </WordsChat.Provider>
  );
}

/**
 * The header lies over the page, and box-none lets touches between its buttons reach the stage.
 */
const styles = StyleSheet.create({
  page: { flex: 1, minHeight: 0, backgroundColor: '#0b1420' },
  head: {
    position: 'absolute',
    top: 0,
    left: 0,
    right: 0,
    paddingBottom: uiSize(32),
    pointerEvents: 'box-none',
  },
  empty: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: uiSize(16), padding: uiSize(32) },
});
