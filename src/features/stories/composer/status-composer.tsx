import { useEffect, useMemo, useReducer, useState } from 'react';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { StoryDraftPreparation } from '@/chat/stories/story-draft';
import { fetchStoryQuality, publishPicked, warmStory } from '@/chat/stories/story-job';
import { failureText } from '@/core/i18n/failure-text';
import { listContacts } from '@/model/contacts/contact-list';
import { isPerson } from '@/model/contacts/contact-record';
import { useContacts } from '@/model/contacts/use-account';
import type { StoryQuality } from '@/net/api/records/story-quality';
import { NativeCapture } from '@/screens/media/capture/native-capture';
import { useHub } from '@/screens/shell/messenger-context';
import { useServerReturn } from '@/ui/kit/hooks/server-return';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { WordsChat } from '@/ui/kit/windows/unsent-words';
import { PendingStories } from '../pending-stories';

type StatusComposerProps = {
  hub: Messenger;
  /** The own statuses that count towards the limit. */
  count: number;
  onClose: () => void;
  /** Leaves for the own statuses. */
  onView: () => void;
};

/** The camera for statuses. What it takes is made ready while the user still writes a caption. */
export function NativeStatusComposer({ hub, count, onClose, onView }: StatusComposerProps) {
  const { quality, error, retry } = useStoryQuality(hub);
  const recipients = useRecipients();
  const isShown = useShown();
  const [draft] = useState(() => new StoryDraftPreparation());
  useEffect(() => () => draft.clear(), [draft]);
  // A caption is for no single chat: what is left of it waits for the next status.
  const { publicKey } = hub;
  const ownWords = useMemo(
    () => (publicKey ? { publicKey, target: `personal:${publicKey}` as const } : undefined),
    [publicKey],
  );

  const publish = async (file: PickedFile, onPublished: () => void, onQueued: () => void) => {
    const contacts = await listContacts();
    if (!quality || !isShown.current || hub.closed || hub.calls.isCalling) {
      throw new Error('Подготовка файла отменена. Файл не отправлен.');
    }
    if (!contacts.some(({ service, publicKey }) => !service && !hub.blocked.has(publicKey))) {
      throw new Error('Добавьте контакт, чтобы поделиться историей.');
    }
    const queued = publishPicked(hub, file, quality, draft, onPublished);
    onQueued();
    await queued;
  };
  return (
    <WordsChat.Provider value={ownWords}>
      <NativeCapture
        count={count}
        recipients={recipients}
        quality={quality}
        qualityError={error}
        onRetryQuality={retry}
        pending={<PendingStories hub={hub} />}
        onDraft={file => (file && quality ? warmStory(draft, file, quality) : draft.clear())}
        onReady={publish}
        onClose={onClose}
        onView={onView}
      />
    </WordsChat.Provider>
  );
}

/** How many contacts will see it; nothing until they are known. */
function useRecipients(): number | undefined {
  const contacts = useContacts().value;
  const blocked = useHub(hub => hub?.blocked);
  return contacts?.filter(
    contact => isPerson(contact) && contact.mode !== 'p2p-offline' && !blocked?.has(contact.publicKey),
  ).length;
}

/** What the server wants of photos and videos. The last answer holds until there is another. */
function useStoryQuality(hub: Messenger) {
  const [quality, setQuality] = useState<StoryQuality>();
  const [error, setError] = useState('');
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks anew
  useEffect(() => {
    const control = new AbortController();
    const { signal } = control;
    setError('');
    fetchStoryQuality(hub, signal).then(
      found => signal.aborted || setQuality(found),
      failure => signal.aborted || setError(failureText(failure)),
    );
    return () => control.abort();
  }, [hub, attempt]);
  useServerReturn(error !== '', retry);
  return { quality, error, retry };
}
