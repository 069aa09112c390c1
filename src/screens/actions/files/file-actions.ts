import { useRef } from 'react';
import { quietly } from '@/basics/quietly';
import { t } from '@/core/i18n/language';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { type AnyMessage, keyInChat } from '@/model/messages/message-records';
import { type MessageShare, prepareMessageShare, prepareMessagesShare } from '@/screens/actions/share/message-share';
import { assertFileRelayLimit, canRelayFiles } from '@/screens/actions/share/relay-limit';
import { chooseSaving } from '@/screens/media/resource/external-copy';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { copyChatFiles } from './copy-files';
import type { FileScope } from './file-scope';
import { FILE_GONE, isChatFile } from './removed-media';

export type ContactFileAction = 'share' | 'forward' | 'locate' | 'copy' | 'save';

/** How a chat, personal or of a group, keeps its files. */
export type FileKeeper<Message extends AnyMessage> = {
  /** Another one for each chat and profile: what was begun in the last then fails. */
  scope: FileScope;
  /** As they are now. */
  messages: readonly Message[];
  /** By `contactFileKey`: whose files are no longer on this device. */
  removed: ReadonlySet<string>;
  media: MediaSource | undefined;
  load(file: Message): Promise<{ mime: string; bytes: Uint8Array }>;
  /** Removes the files from this device, and shows that. */
  remove(files: readonly Message[]): Promise<void>;
  onLocate: (message: Message) => void;
  onForward: (messages: readonly Message[]) => void;
};

const NOTICE_MS = 3500;

/** A file is known by its message. */
export const contactFileKey = keyInChat;

/** The requested messages as they are now, each once. Fails when one of them has lost its file. */
export function currentContactFiles<Message extends AnyMessage>(
  requested: readonly Parameters<typeof keyInChat>[0][],
  messages: readonly Message[],
  removed: ReadonlySet<string>,
): Message[] {
  const files = new Map(messages.filter(isChatFile).map(message => [contactFileKey(message), message]));
  return [...new Set(requested.map(contactFileKey))].map(key => {
    const file = files.get(key);
    if (!file || removed.has(key)) throw new Error(FILE_GONE);
    return file;
  });
}

/** What is done with the files of one chat, one thing at a time. */
export function useFileActions<Message extends AnyMessage>(keeper: FileKeeper<Message>) {
  const { scope, media, load, onLocate, onForward } = keeper;
  const [notice, setNotice] = usePassingText(NOTICE_MS);
  const isBusy = useRef(false);

  const resolve = useSteadyHandler((requested: readonly Message[]) => {
    scope.check();
    return currentContactFiles(requested, keeper.messages, keeper.removed);
  });
  const prepare = async (file: Message): Promise<MessageShare> => {
    const share = await scope.single.prepare(keyOf([file]), () => {
      scope.batch.drop();
      return prepareMessageShare(media, file);
    });
    resolve([file]);
    return share;
  };
  const prepareBatch = async (files: readonly Message[]): Promise<MessageShare> => {
    const share = await scope.batch.prepare(keyOf(files), () => prepareMessagesShare(media, files));
    resolve(files);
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
  const share = async (files: readonly Message[]) => {
    if (files.length === 1) return (await prepare(files[0]!)).share();
    try {
      await (await prepareBatch(files)).share();
    } finally {
      scope.batch.drop();
    }
  };
  const save = async (files: readonly Message[]) => {
    const saveCopy = await chooseSaving();
    if (!saveCopy) return;
    let saved = 0;
    try {
      for (const file of files) {
        resolve(files);
        const isSaved = await (await prepare(file)).save!(saveCopy);
        scope.check();
        if (!isSaved) break;
        saved++;
      }
    } finally {
      // Also where the next one failed: those before it needn't be saved again.
      if (saved && !scope.isClosed()) setNotice(saved === 1 ? t('Сохранено') : t('Сохранено: {0}', [saved]));
    }
  };

  return {
    notice,
    setNotice,

    /** Makes ready what is selected, so that the sheet opens at once. */
    onPrepareFiles: useSteadyHandler((requested: readonly Message[]) => {
      const isBatch = requested.length > 1 && canRelayFiles(requested);
      if (!isBatch) scope.batch.drop();
      if (isBusy.current || (requested.length !== 1 && !isBatch)) return;
      void quietly(async () => {
        const files = resolve(requested);
        await (isBatch ? prepareBatch(files) : prepare(files[0]!));
      });
    }),
    onPrepare: useSteadyHandler((message: Message) => {
      if (!isBusy.current) void quietly(async () => prepare(resolve([message])[0]!));
    }),

    /** Its failure is for the user. */
    act: useSteadyHandler(async (action: ContactFileAction, requested: readonly Message[]) => {
      if (isBusy.current) return;
      const files = resolve(requested);
      if (!files.length) return;
      if (action === 'share' || action === 'forward') assertFileRelayLimit(files);
      if (action === 'locate') return onLocate(files[0]!);
      if (action === 'forward') return onForward(files);
      await run(async () => {
        if (action === 'share') return share(files);
        if (action === 'save') return save(files);
        const copied = await copyChatFiles(files, load, scope.check);
        scope.check();
        setNotice(t(copied));
      });
    }),

    /** Removes files from this device. The messages stay, and so does what others have. */
    remove: useSteadyHandler(async (requested: readonly Message[]) => {
      if (isBusy.current) return;
      const files = resolve(requested);
      if (!files.length) return;
      await run(async () => {
        await keeper.remove(files);
        setNotice(t('Медиа удалены на этом устройстве. Текст переписки сохранён.'));
      });
    }),
  };
}

/** A new file in a message is another share. */
const keyOf = (files: readonly AnyMessage[]) =>
  JSON.stringify(files.map(file => [contactFileKey(file), file.attachment, file.voice]));
