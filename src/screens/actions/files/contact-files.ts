/*
 * Keeps track of which files of a chat are gone from the device and passes that to
 * `useFileActions`, which does the acting. A reading starts when the list opens and when its files
 * change; a removal updates the same state directly. Both can overlap or outlive their chat, so
 * results are tied to a scope and a turn, and late ones are dropped.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { failureText } from '@/core/i18n/failure-text';
import { dropMediaResources } from '@/core/storage/cache/media-resources';
import { loadLocalChatFile, localChatMedia } from '@/model/messages/local/chat-loaders';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useFileActions } from './file-actions';
import { createFileScope } from './file-scope';
import { isChatFile, removedPersonalMedia, removePersonalMedia } from './removed-media';

export type ContactFileActionsProps = {
  peer: string;
  /** The profile that opened the chat. */
  owner: string | undefined;
  /** That of the open profile. */
  runtime: Messenger | undefined;
  /** Absent while the chat isn't connected. */
  source: Conversation | undefined;
  messages: readonly ChatMessage[];
  /** The list of files is open. */
  enabled: boolean;
  onLocate: (message: ChatMessage) => void;
  onForward: (messages: readonly ChatMessage[]) => void;
};

/**
 * `scope` says which chat and profile the rest belongs to, because React keeps the state when
 * these change.
 */
type Removed = { scope: object; keys: ReadonlySet<string>; isRead: boolean; isLoading: boolean; error: string };

/**
 * One shared set, so that `removed` stays the same object while nothing has been read.
 */
const none: ReadonlySet<string> = new Set();

/** What is done with the files of one personal chat, and which of them are no longer on this device. */
export function useContactFileActions(props: ContactFileActionsProps) {
  const { peer, owner, runtime, source, messages, enabled, onLocate, onForward } = props;
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another chat or profile everything begins anew
  const scope = useMemo(createFileScope, [peer, owner, runtime, source]);
  useEffect(() => scope.open(), [scope]);
  const [state, setState] = useState<Removed>(() => unread(scope));
  // With a new scope the old chat's keys are ignored in the very same render, before any effect
  // has run.
  const own = state.scope === scope ? state : unread(scope);
  /** Rises with each reading and each removal: only the newest tells what is removed. */
  const turn = useRef(0);
  const media = useMemo(() => source ?? localChatMedia(peer), [source, peer]);

  const read = useSteadyHandler(async () => {
    const now = ++turn.current;
    const isNewest = () => now === turn.current && !scope.isClosed();
    setState({ ...own, isLoading: true, error: '' });
    try {
      const keys = await removedPersonalMedia(peer, messages, owner);
      // Only the newest reading may write its result. A failed one leaves the keys as they were
      // and sets just the error.
      scope.check();
      if (isNewest()) setState({ scope, keys, isRead: true, isLoading: false, error: '' });
    } catch (reason) {
      const error = failureText(reason, 'Не удалось прочитать сохранённую переписку. Данные не удалены.');
      if (isNewest()) setState(last => ({ ...last, isLoading: false, error }));
    }
  });
  // Sorted and joined keys of the files: a new array with the same files, or a new text message,
  // doesn't start another reading.
  const signature = useMemo(
    () => (enabled ? messages.filter(isChatFile).map(historyKey).sort().join() : ''),
    [enabled, messages],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: other files are read anew
  useEffect(() => {
    if (!enabled) return;
    void read();
    return () => {
      turn.current++;
    };
  }, [enabled, scope, signature, read]);

  const { notice, setNotice, ...actions } = useFileActions({
    scope,
    messages,
    removed: own.keys,
    media,
    load: file => loadLocalChatFile(peer, file),
    async remove(files) {
      // Outdates a reading under way, which could otherwise bring back a file that is being
      // removed.
      turn.current++;
      // Takes the full set of removed keys, but drops the resources of just those `files` that are
      // in it. After a failure halfway the others keep theirs.
      const show = (keys: ReadonlySet<string>) => {
        setState({ scope, keys, isRead: true, isLoading: false, error: '' });
        scope.drop();
        dropMediaResources(
          media,
          files.filter(file => keys.has(historyKey(file))),
        );
      };
      try {
        await removePersonalMedia(peer, files, { owner, assertCurrent: scope.check });
        show(new Set([...own.keys, ...files.map(historyKey)]));
      } catch (error) {
        // Some of them may have gone.
        if (!scope.isClosed()) show(await removedPersonalMedia(peer, messages, owner));
        // Passed on after the list was corrected, so the caller still learns that the removal
        // failed.
        throw error;
      }
    },
    onLocate,
    onForward,
  });
  // Closing the list clears the notice, which would otherwise still be there at the next opening.
  useEffect(() => {
    if (enabled) return;
    scope.drop();
    setNotice('');
  }, [enabled, scope, setNotice]);

  return {
    ...actions,
    notice,
    removed: own.keys,
    ready: own.isRead,
    loading: enabled && own.isLoading,
    error: own.error,
  };
}

/**
 * Begins as loading, since the first render comes before the reading starts. While the list is
 * closed, the hook's `loading` hides this.
 */
const unread = (scope: object): Removed => ({ scope, keys: none, isRead: false, isLoading: true, error: '' });
