import { useEffect, useMemo, useRef, useState } from 'react';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { t } from '@/core/i18n/language';
import { clearMediaResources } from '@/core/storage/cache/media-resources';
import { loadLocalChatFile, localChatMedia } from '@/model/messages/local/chat-loaders';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { type MessageShare, prepareMessageShare, prepareMessagesShare } from '@/screens/actions/share/message-share';
import { assertFileRelayLimit, canRelayFiles } from '@/screens/actions/share/relay-limit';
import { usePassingText } from '@/screens/chat/notices/use-passing-text';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { copyChatFiles } from './copy-files';
import { FILE_GONE, isChatFile, removedPersonalMedia, removePersonalMedia } from './removed-media';
import { CHAT_CLOSED, createShareSlot } from './share-slot';

export type ContactFileActionsProps = {
  peer: string;
  /** The profile that opened the chat. */
  owner: string | undefined;
  /** Holds the media that is shown. */
  runtime: Messenger | undefined;
  /** Absent while the chat isn't connected. */
  source: Conversation | undefined;
  messages: readonly ChatMessage[];
  /** The list of files is open. */
  enabled: boolean;
  onLocate: (message: ChatMessage) => void;
  onForward: (messages: readonly ChatMessage[]) => void;
};

export type ContactFileAction = 'share' | 'forward' | 'locate' | 'copy' | 'save';

type Removed = { scope: object; keys: ReadonlySet<string>; isRead: boolean; isLoading: boolean; error: string };

const NOTICE_MS = 3500;
const none: ReadonlySet<string> = new Set();

/** The requested messages as they are now, each once. Fails when one of them has lost its file. */
export function currentContactFiles(
  requested: readonly Pick<ChatMessage, 'id' | 'from'>[],
  messages: readonly ChatMessage[],
  removed: ReadonlySet<string>,
): ChatMessage[] {
  const files = new Map(messages.filter(isChatFile).map(message => [historyKey(message), message]));
  return [...new Set(requested.map(historyKey))].map(key => {
    const file = files.get(key);
    if (!file || removed.has(key)) throw new Error(FILE_GONE);
    return file;
  });
}

/** What is done with the files of one personal chat, and which of them are no longer on this device. */
export function useContactFileActions(props: ContactFileActionsProps) {
  const { peer, owner, runtime, source, messages, enabled, onLocate, onForward } = props;
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another chat or profile everything begins anew
  const scope = useMemo(createScope, [peer, owner, runtime, source]);
  useEffect(() => scope.open(), [scope]);
  const [state, setState] = useState<Removed>(() => unread(scope));
  const own = state.scope === scope ? state : unread(scope);
  const [notice, setNotice] = usePassingText(NOTICE_MS);
  const isBusy = useRef(false);
  /** Rises with each reading and each removal: only the newest tells what is removed. */
  const turn = useRef(0);
  const media = useMemo(() => source ?? localChatMedia(peer), [source, peer]);

  const read = useSteadyHandler(async () => {
    const now = ++turn.current;
    const isNewest = () => now === turn.current && !scope.isClosed();
    setState({ ...own, isLoading: true, error: '' });
    try {
      const keys = await removedPersonalMedia(peer, messages, owner);
      scope.check();
      if (isNewest()) setState({ scope, keys, isRead: true, isLoading: false, error: '' });
    } catch (reason) {
      const error = (reason as Error).message || 'Не удалось прочитать сохранённую переписку. Данные не удалены.';
      if (isNewest()) setState(last => ({ ...last, isLoading: false, error }));
    }
  });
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
  useEffect(() => {
    if (enabled) return;
    scope.drop();
    setNotice('');
  }, [enabled, scope, setNotice]);

  const resolve = (requested: readonly ChatMessage[]) => {
    scope.check();
    return currentContactFiles(requested, messages, own.keys);
  };
  const resolveLatest = useSteadyHandler(resolve);
  const prepare = async (file: ChatMessage): Promise<MessageShare> => {
    const share = await scope.single.prepare(keyOf([file]), () => {
      scope.batch.drop();
      return prepareMessageShare(media, file);
    });
    resolveLatest([file]);
    return share;
  };
  const prepareBatch = async (files: readonly ChatMessage[]): Promise<MessageShare> => {
    const share = await scope.batch.prepare(keyOf(files), () => prepareMessagesShare(media, files));
    resolveLatest(files);
    return share;
  };

  const run = async (work: () => Promise<void>) => {
    isBusy.current = true;
    setNotice('');
    try {
      await work();
    } finally {
      isBusy.current = false;
    }
  };
  const share = async (files: readonly ChatMessage[]) => {
    if (files.length === 1) return (await prepare(files[0]!)).share();
    try {
      await (await prepareBatch(files)).share();
    } finally {
      scope.batch.drop();
    }
  };
  const save = async (files: readonly ChatMessage[]) => {
    let saved = 0;
    for (const file of files) {
      resolveLatest(files);
      const isSaved = await (await prepare(file)).save!();
      scope.check();
      if (!isSaved) break;
      saved++;
    }
    if (saved) setNotice(saved === 1 ? t('Сохранено') : t('Сохранено: {0}', [saved]));
  };

  return {
    removed: own.keys,
    ready: own.isRead,
    loading: enabled && own.isLoading,
    error: own.error,
    notice,

    /** Makes ready what is selected, so that the sheet opens at once. */
    onPrepareFiles: useSteadyHandler((requested: readonly ChatMessage[]) => {
      const isBatch = requested.length > 1 && canRelayFiles(requested);
      if (!isBatch) scope.batch.drop();
      if (requested.length === 1 || isBatch) {
        void quietly(async () => {
          const files = resolve(requested);
          await (isBatch ? prepareBatch(files) : prepare(files[0]!));
        });
      }
    }),
    onPrepare: useSteadyHandler((message: ChatMessage) => void quietly(async () => prepare(resolve([message])[0]!))),

    /** Its failure is for the user. */
    act: useSteadyHandler(async (action: ContactFileAction, requested: readonly ChatMessage[]) => {
      if (isBusy.current) return;
      const files = resolve(requested);
      if (!files.length) return;
      if (action === 'share' || action === 'forward') assertFileRelayLimit(files);
      if (action === 'locate') return onLocate(files[0]!);
      if (action === 'forward') return onForward(files);
      await run(async () => {
        if (action === 'share') return share(files);
        if (action === 'save') return save(files);
        const copied = await copyChatFiles(files, file => loadLocalChatFile(peer, file), scope.check);
        scope.check();
        setNotice(t(copied));
      });
    }),

    /** Removes files from this device. The messages stay, and so does what the contact has. */
    remove: useSteadyHandler(async (requested: readonly ChatMessage[]) => {
      if (isBusy.current) return;
      const files = resolve(requested);
      if (!files.length) return;
      await run(async () => {
        turn.current++;
        const show = (keys: ReadonlySet<string>) => {
          setState({ scope, keys, isRead: true, isLoading: false, error: '' });
          scope.drop();
          if (runtime) clearMediaResources(runtime);
        };
        try {
          await removePersonalMedia(peer, files, { owner, assertCurrent: scope.check });
          show(new Set([...own.keys, ...files.map(historyKey)]));
          setNotice(t('Медиа удалены на этом устройстве. Текст переписки сохранён.'));
        } catch (error) {
          // Some of them may have gone.
          if (!scope.isClosed()) show(await removedPersonalMedia(peer, messages, owner));
          throw error;
        }
      });
    }),
  };
}

const unread = (scope: object): Removed => ({ scope, keys: none, isRead: false, isLoading: true, error: '' });

/** One chat of one profile, with the shares that are ready. */
function createScope() {
  const profile = leaseProfile(CHAT_CLOSED);
  const [single, batch] = [createShareSlot(), createShareSlot()];
  let isClosed = false;
  const drop = () => {
    single.drop();
    batch.drop();
  };
  const close = () => {
    isClosed = true;
    drop();
  };
  return {
    single,
    batch,
    drop,
    isClosed: () => isClosed || profile.signal.aborted,
    check() {
      profile.check();
      if (isClosed) throw new Error(CHAT_CLOSED);
    },
    /** Gives what closes it; a change of the profile does, too. */
    open() {
      profile.signal.addEventListener('abort', close);
      return () => {
        profile.signal.removeEventListener('abort', close);
        close();
      };
    },
  };
}

/** A new file in a message is another share. */
const keyOf = (files: readonly ChatMessage[]) =>
  JSON.stringify(files.map(file => [historyKey(file), file.attachment, file.voice]));

async function quietly(work: () => Promise<unknown>): Promise<void> {
  await work().catch(() => {});
}
