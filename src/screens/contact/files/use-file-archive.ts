import { useEffect, useMemo, useState } from 'react';
import { isAbortError } from '@/basics/abort';
import { language } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ContactFileAction } from '@/screens/actions/files/file-actions';
import { canRelayFiles } from '@/screens/actions/share/relay-limit';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import {
  CHAT_FILE_PAGE_SIZE,
  type ChatFileEntry,
  type ChatFileFilter,
  createChatFiles,
  filterChatFiles,
} from './chat-files';

/** What a chat does for the list of its files. */
export type ChatFileHost = {
  messages: readonly AnyMessage[];
  /** A group, which has the files itself. */
  mediaSource?: ChatMediaSource;
  /** The keys of files that are no longer on this device. */
  removedFileKeys: ReadonlySet<string>;
  /** The saved messages are being read. */
  filesLoading: boolean;
  /** Why they can't be, translated. */
  filesError: string;
  /** What came of the last action, translated. */
  fileNotice: string;
  /** Both fail with a text for the user, still to be translated. */
  onFileAction: (action: ContactFileAction, files: readonly ChatFileEntry[]) => Promise<void>;
  onDeleteFiles: (files: readonly ChatFileEntry[]) => Promise<void>;
  /** These could be shared soon: the one whose menu is open, or what is selected now. */
  onPrepareFile: (file: ChatFileEntry) => void;
  onPrepareFiles: (files: readonly ChatFileEntry[]) => void;
};

export type FileArchive = ReturnType<typeof useChatFileArchive>;

/** The files of a chat that are on this device. */
export function useChatFiles({
  messages,
  removedFileKeys,
}: Pick<ChatFileHost, 'messages' | 'removedFileKeys'>): readonly ChatFileEntry[] {
  const currentLanguage = language();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names of voice messages are in it
  const list = useMemo(createChatFiles, [currentLanguage]);
  return useMemo(
    () => list(messages).filter(({ key }) => !removedFileKeys.has(key)),
    [list, messages, removedFileKeys],
  );
}

const nothingSelected: ReadonlySet<string> = new Set();
/** Whoever selects several files taps them one after the other. */
const PREPARE_AFTER_MS = 100;

/** What people do with the files of a chat, one thing at a time. */
export function useChatFileArchive(
  files: readonly ChatFileEntry[],
  { onFileAction, onDeleteFiles, onPrepareFile, onPrepareFiles }: ChatFileHost,
  onOpen: (file: ChatFileEntry) => void,
) {
  const [filter, setFilter] = useState<ChatFileFilter>('all');
  const [limit, setLimit] = useState(CHAT_FILE_PAGE_SIZE);
  /** Undefined while no files are being selected. */
  const [selection, setSelection] = useState<ReadonlySet<string>>();
  const [menuKey, setMenuKey] = useState<string>();
  const [revealed, setRevealed] = useState<string>();
  const [deletion, setDeletion] = useState<ReadonlySet<string>>();
  const [failure, say] = useNotice();
  const { isBusy, run } = useTask();

  const shown = useMemo(() => filterChatFiles(files, filter), [files, filter]);
  const listed = useMemo(() => shown.slice(0, limit), [shown, limit]);
  const picked = useMemo(() => chosenFrom(files, selection), [files, selection]);
  const toDelete = chosenFrom(files, deletion);
  const prepare = useSteadyHandler(onPrepareFiles);
  useEffect(() => {
    if (!picked.length) return prepare([]);
    const timer = setTimeout(prepare, PREPARE_AFTER_MS, picked);
    return () => clearTimeout(timer);
  }, [picked, prepare]);
  const attempt = (task: () => Promise<void>, otherwise?: string) => {
    // Whoever cancels it needn't be told.
    const quietly = (failure: unknown) => {
      if (!isAbortError(failure)) throw failure;
    };
    void run(() => task().catch(quietly), say, otherwise);
  };
  const closeMenus = () => {
    setMenuKey(undefined);
    setRevealed(undefined);
  };
  const toggle = (keys: readonly string[]) => {
    const next = new Set(selection);
    const isWhole = keys.every(key => next.has(key));
    for (const key of keys) isWhole ? next.delete(key) : next.add(key);
    setSelection(next);
  };

  return {
    filter,
    shown,
    listed,
    picked,
    toDelete,
    revealed,
    isBusy,
    selected: selection ?? nothingSelected,
    isSelecting: selection !== undefined,
    isAsking: deletion !== undefined,
    isAllSelected: shown.length > 0 && shown.every(({ key }) => selection?.has(key)),
    canRelay: canRelayFiles(picked.map(({ message }) => message)),
    menuFile: files.find(({ key }) => key === menuKey),
    setFilter(next: ChatFileFilter) {
      setFilter(next);
      setLimit(CHAT_FILE_PAGE_SIZE);
      closeMenus();
    },
    loadMore: () => setLimit(limit + CHAT_FILE_PAGE_SIZE),
    selectShown: () => toggle(shown.map(({ key }) => key)),
    /** With a file, that one is selected first. */
    choose(file?: ChatFileEntry) {
      closeMenus();
      setSelection(new Set(file && [file.key]));
    },
    cancel() {
      if (!isBusy) setSelection(undefined);
    },
    closeMenu: () => setMenuKey(undefined),
    /** Shows the file; a selection takes it in or out instead. */
    open: useSteadyHandler((file: ChatFileEntry) => {
      if (isBusy) return;
      if (selection) toggle([file.key]);
      else if (revealed) setRevealed(undefined);
      else onOpen(file);
    }),
    openMenu: useSteadyHandler((file: ChatFileEntry) => {
      if (isBusy || selection) return;
      setRevealed(undefined);
      setMenuKey(file.key);
      onPrepareFile(file);
    }),
    reveal: useSteadyHandler((file: ChatFileEntry, isOpen: boolean) =>
      setRevealed(known => (isOpen ? file.key : known === file.key ? undefined : known)),
    ),
    askToDelete: useSteadyHandler((doomed: readonly ChatFileEntry[]) => {
      if (isBusy || !doomed.length) return;
      closeMenus();
      say('');
      setDeletion(new Set(doomed.map(({ key }) => key)));
    }),
    keep() {
      setDeletion(undefined);
      say('');
    },
    perform(action: ContactFileAction, chosen: readonly ChatFileEntry[]) {
      if (!chosen.length) return;
      setMenuKey(undefined);
      const otherwise = action === 'save' ? 'Не удалось сохранить файл. Повторите попытку.' : undefined;
      attempt(() => onFileAction(action, chosen), otherwise);
    },
    remove() {
      attempt(async () => {
        await onDeleteFiles(toDelete);
        setDeletion(undefined);
        setSelection(known => known && new Set([...known].filter(key => !deletion?.has(key))));
      });
    },
    /** Why the last action didn't work. */
    failure,
  };
}

const chosenFrom = (files: readonly ChatFileEntry[], keys: ReadonlySet<string> | undefined) =>
  keys ? files.filter(({ key }) => keys.has(key)) : [];
