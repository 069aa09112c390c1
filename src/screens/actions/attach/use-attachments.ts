import { useEffect, useRef, useState } from 'react';
import { awaitLocalMessageSave } from '@/chat/local-save';
import { discardPicked, type PickedFile, releasePicked } from '@/chat/media/prepare/picked-file';
import { type PickedMediaSender, sendPicked } from '@/chat/send-picked';
import { ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES } from '@/core/formats/attachment-limits';
import { MESSAGE_TEXT_LIMIT, MESSAGE_TOO_LONG } from '@/core/formats/message-limits';
import type { Contact } from '@/model/contacts/contact-record';
import { coveredPhoto, useCleanCopyAllowed } from '@/screens/actions/clean-copy/covered-photo';
import type { CleanCopyResult } from '@/screens/actions/clean-copy/session';
import { MOST_PICKED } from '@/screens/media/picking/gallery';
import { pickNativeFiles } from '@/screens/media/picking/pick-files';
import type { MessageAction } from '@/screens/message/press/context-menu';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useTask } from '@/ui/kit/hooks/use-task';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { askToDiscard } from '@/ui/kit/windows/ask-to-discard';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useBegunWords } from '@/ui/kit/windows/unsent-words';

/** Something else that can be done in the chat. */
export type AttachmentRow = MessageAction & {
  /** A light wanders over its title. */
  isShining?: boolean;
};

export type AttachmentsProps = {
  sender: PickedMediaSender;
  /** Sends the card of a contact. Without it none can be sent. */
  onContact?: ((contact: Contact, saved: () => void) => Promise<void>) | undefined;
  /** Stand in the menu below the files and contacts. */
  more: readonly AttachmentRow[];
  /** What was picked is on its way. */
  onQueued: () => void;
  onClose: () => void;
};

/** What people do in the attachment sheet, one thing at a time. */
export function useAttachments({ sender, onContact, onQueued, onClose }: AttachmentsProps) {
  const [section, setSection] = useState<'menu' | 'gallery' | 'contacts'>('menu');
  const { isBusy, run: runTask } = useTask();
  const [error, setError] = usePassingText();
  const { items, held, change } = usePickedFiles();
  useBegunWork(items.length > 0);
  // Once they are being sent nothing is held any more.
  useBegunWords((held.current ?? []).flatMap(({ caption }) => caption || []).join('\n'));
  /** The photo on which something is being covered. */
  const [covering, setCovering] = useState<PickedFile>();
  const canCover = useCleanCopyAllowed();
  const hasCovered = useRef(false);
  // Whoever covers something wants nothing of it to lie about. A picker in front doesn't count as leaving.
  const hide = useSteadyHandler(() => {
    if (hasCovered.current && !isBusy) setSection('menu');
  });
  useEffect(() => {
    if (!canCover) hide();
  }, [canCover, hide]);

  const run = (work: () => Promise<void>) => runTask(work, setError);
  /** Once it is being sent it is no longer: a keyboard may still tell a last letter then. */
  const isHeld = ({ id }: PickedFile) => !!held.current?.some(file => file.id === id);

  return {
    section,
    items,
    isBusy,
    error,
    isFull: items.length >= MOST_PICKED,
    show: setSection,
    close() {
      if (!isBusy) onClose();
    },
    /** The user turns away from the menu. What was chosen is then before their eyes, and they are asked. */
    leaveMenu() {
      if (isBusy) return;
      if (!items.length) return onClose();
      setSection('gallery');
      askToDiscard(onClose);
    },
    pick: () =>
      run(async () => {
        const room = MOST_PICKED - items.length;
        if (room > 0) {
          const attached = items.reduce((sum, { size }) => sum + size, 0);
          const picked = await pickNativeFiles({
            most: room,
            sources: true,
            budget: ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES - attached,
            onLeftOut: setError,
            owned: !(sender.onSendVideo || sender.onGroupVideo),
          });
          if (!held.current) {
            for (const { uri } of picked) await discardPicked(uri);
            return;
          }
          change([...held.current, ...picked]);
        }
        if (held.current?.length) setSection('gallery');
      }),
    edit: useSteadyHandler((file: PickedFile, more: Partial<PickedFile>) => {
      if (!isHeld(file)) return;
      if (more.caption && more.caption.length > MESSAGE_TEXT_LIMIT) return setError(MESSAGE_TOO_LONG);
      change(items.map(item => (item.id === file.id ? { ...item, ...more } : item)));
    }),
    remove: useSteadyHandler((file: PickedFile) => {
      if (!isHeld(file)) return;
      const left = items.filter(({ id }) => id !== file.id);
      change(left);
      void releasePicked(file);
      if (!left.length) setSection('menu');
    }),
    covering,
    canCover,
    cover: useSteadyHandler((file: PickedFile) => {
      if (isBusy || !canCover) return;
      hasCovered.current = true;
      setCovering(file);
    }),
    /** Puts the copy in the place of the photo, which goes. */
    covered: useSteadyHandler((copy: CleanCopyResult | undefined) => {
      setCovering(undefined);
      if (!copy || !covering) return;
      change(items.map(item => (item.id === covering.id ? { ...item, ...coveredPhoto(copy) } : item)));
      void releasePicked(covering);
    }),
    send: () =>
      run(async () => {
        if (!items.length) return;
        const queued = sendPicked(items, sender);
        held.current = [];
        await queued;
        onQueued();
        onClose();
      }),
    sendContact: (contact: Contact) =>
      run(async () => {
        await awaitLocalMessageSave(saved => onContact?.(contact, saved));
        if (held.current?.length) setSection('gallery');
        else onClose();
      }),
  };
}

/** The files that were picked and aren't sent yet. They go when the sheet does; then `held` has nothing. */
function usePickedFiles() {
  const [items, setItems] = useState<readonly PickedFile[]>([]);
  const held = useRef<readonly PickedFile[] | undefined>([]);
  useEffect(
    () => () => {
      for (const file of held.current ?? []) void releasePicked(file);
      held.current = undefined;
    },
    [],
  );
  return {
    items,
    held,
    change(next: readonly PickedFile[]) {
      held.current = next;
      setItems(next);
    },
  };
}
