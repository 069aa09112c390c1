/*
 * Keeps the state of a question about one or two photos, from the choice of a source to sending.
 * Screens read one object and call its methods; these merge changes into a single state, while the
 * prepared photos are held apart because they must be disposed of. Picking and sending share one
 * lock, so they can't overlap. Results that arrive after the screen has gone are dropped, and a
 * late photo is disposed of at once.
 */
import { useEffect, useRef, useState } from 'react';
import { isAbortError } from '@/basics/abort';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import type { OpenChat } from '@/chat/open-chat';
import type { PhotoPoint } from '@/core/formats/photo-point';
import { failureText } from '@/core/i18n/failure-text';
import { askPermission, hasPermission } from '@/platform/device-permission';
import { keyboard } from '@/platform/keyboard';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { askToDiscard } from '@/ui/kit/windows/ask-to-discard';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useBegunWords } from '@/ui/kit/windows/unsent-words';
import { CAMERA_UNAVAILABLE } from '../photo/camera';
import { PHOTO_UNREADABLE, type PreparedPhoto, pickPhoto, preparePhoto } from '../photo/prepared-photo';
import { type CardSending, createCardSending } from '../sending/send-card';

/** Where a photo comes from. */
export type PhotoSource = 'camera' | 'gallery' | 'chat';
/** Of the two photos that people compare, the first is the one that they ask about. */
export type Slot = 0 | 1;

/**
 * Trouble with getting or drawing a photo. It remembers where the photo was to go, so that `retry`
 * and `back` know what to do; trouble with sending goes to `error` instead.
 */
type DraftFailure = {
  text: string;
  slot: Slot;
  source: 'camera' | 'gallery';
  /** It is here, and can't be drawn. */
  isBroken?: boolean;
};

type Draft = {
  page: 'sources' | 'camera' | 'chat' | 'photo';
  /** Lies over the photo. */
  overlay?: 'options' | 'photo' | 'magnifier' | undefined;
  /** The photo that is looked at in full. */
  looked: Slot;
  /** Nothing as long as nobody has put it anywhere. */
  point?: PhotoPoint | undefined;
  text: string;
  topic: string;
  failure?: DraftFailure | undefined;
  /** Why it couldn't be sent, in Russian. */
  error: string;
  doing?: 'picking' | 'sending' | undefined;
  /** The addresses of the photos that are on screen. */
  ready: readonly string[];
};

/**
 * Also compared as it is in `isCameraFailure`, so it must be stored untranslated.
 */
const REFUSED = 'Разрешите доступ к камере или выберите фото из галереи.';

export type DraftControl = ReturnType<typeof useDraft>;

/** A question about a photo that is being made. With its screen the copies of the photos go, too. */
export function useDraft(chat: OpenChat, onSent: () => void, onClose: () => void) {
  const [draft, setDraft] = useState<Draft>({ page: 'sources', looked: 0, text: '', topic: '', error: '', ready: [] });
  // Merges into the latest state, not that of the last render, so several calls in one handler add
  // up.
  const change = (next: Partial<Draft>) => setDraft(now => ({ ...now, ...next }));
  const { photos, keep } = usePreparedPhotos();
  const [photo, comparison] = photos;
  useBegunWork(photo !== undefined);
  // Made anew with each new first photo and kept between attempts to send it. Being a ref, it
  // doesn't cause a render; `isSaved` is read again when `run` changes `doing`.
  const sending = useRef<CardSending>(undefined);
  const isShown = useShown();
  // A ref, because a second press may come before the render that shows `doing`.
  const isBusy = useRef(false);
  const picking = useRef<AbortController>(undefined);
  useEffect(() => () => picking.current?.abort(), []);

  const { page, overlay, point, text, topic, failure, doing, ready } = draft;
  // Empty parts are left out, so a text without a topic doesn't begin with an empty line.
  useBegunWords(doing === 'sending' ? '' : [topic, text].filter(Boolean).join('\n'));
  const isSaved = !!sending.current?.isPhotoSaved;
  // `every` is true for an empty list, hence the check of the length.
  const isReady = photos.length > 0 && photos.every(({ url }) => ready.includes(url));

  /** Runs one thing at a time. */
  const run = async (what: 'picking' | 'sending', work: () => Promise<void>) => {
    if (isBusy.current) return;
    isBusy.current = true;
    change({ doing: what, error: '', failure: undefined });
    try {
      await work();
    } finally {
      isBusy.current = false;
      // The lock is released in any case, but the state is touched only while the screen is there.
      if (isShown.current) change({ doing: undefined });
    }
  };

  const take = (
    slot: Slot,
    source: 'camera' | 'gallery',
    get: (signal: AbortSignal) => Promise<PreparedPhoto | undefined>,
  ) =>
    run('picking', async () => {
      const leaving = new AbortController();
      picking.current = leaving;
      // A shot may still come when all this is closed.
      if (!isShown.current) leaving.abort();
      try {
        const taken = await get(leaving.signal);
        // The cleanup of `usePreparedPhotos` has already run by now, so nobody else would dispose
        // of this photo.
        if (leaving.signal.aborted) return taken?.dispose();
        // Nothing was picked: the photos and the page stay as they were.
        if (!taken) return;
        if (slot === 1) {
          // The first photo is passed on as the same object, so `keep` disposes only of an earlier
          // second one.
          keep([photo!, taken]);
          return change({ overlay: undefined });
        }
        // Drops both earlier photos. The point belonged to the old picture and is cleared below,
        // while the text and topic stay.
        keep([taken]);
        sending.current = createCardSending(chat);
        change({ page: 'photo', overlay: undefined, point: undefined, looked: 0 });
      } catch (error) {
        if (leaving.signal.aborted || isAbortError(error)) return;
        change({ failure: { text: failureText(error), slot, source } });
      }
    });

  const openCamera = () =>
    run('picking', async () => {
      // A request that fails counts as a refusal.
      const isAllowed = (await hasPermission('camera')) || (await askPermission('camera').catch(() => false));
      if (!isShown.current) return;
      if (isAllowed) change({ page: 'camera' });
      else change({ failure: { text: REFUSED, slot: 0, source: 'camera' } });
    });

  const choose = (source: PhotoSource) => {
    if (source === 'chat') change({ page: 'chat', error: '' });
    else void (source === 'camera' ? openCamera() : take(0, 'gallery', pickPhoto));
  };
  const compare = () => {
    change({ overlay: undefined });
    void take(1, 'gallery', pickPhoto);
  };

  const send = () => {
    if (!photo || !point || !text.trim() || !isReady) return;
    void run('sending', async () => {
      try {
        await sending.current!.send({ photo, comparison, point, text: text.trim(), topic }, () => isShown.current);
        if (isShown.current) onSent();
      } catch (error) {
        if (isShown.current) change({ error: failureText(error) });
      }
    });
  };

  const retry = () => {
    if (!failure) return;
    const { slot, source, text: reason, isBroken } = failure;
    // The photo is already here, so clearing the failure is enough; nothing is picked again.
    if (isBroken) change({ failure: undefined });
    else void (source === 'camera' && !isCameraFailure(reason) ? openCamera() : take(slot, 'gallery', pickPhoto));
  };

  const back = () => {
    // Goes from the innermost state outwards: a failure, then a side page, and only then the whole
    // draft.
    if (failure) {
      change({ failure: undefined });
      if (!failure.isBroken || isSaved) return;
      if (failure.slot === 0) return change({ page: 'sources' });
      // Without its second photo the question lives on. A point with `photo` 1 goes, too, but one
      // on the first photo stays.
      keep([photo!]);
      return change({ looked: 0, point: point?.photo ? undefined : point });
    }
    if (page === 'chat' || page === 'camera') return change({ page: 'sources' });
    if (page === 'sources' && photo) return change({ page: 'photo' });
    if (doing === 'sending') return;
    // A photo alone is dropped without asking; a point or some words are not.
    if (!photo || !(point || text.trim())) return onClose();
    askToDiscard(onClose);
  };

  return {
    ...draft,
    photos,
    isSaved,
    isReady,
    canSend: !doing && isReady && !!point && text.trim() !== '',
    choose,
    compare,
    send,
    retry,
    back,
    /** A photo was taken. */
    shot: (file: PickedFile) => {
      change({ page: 'sources' });
      void take(0, 'camera', signal => preparePhoto(file, signal));
    },
    cameraFailed: (reason: string) => change({ page: 'sources', failure: { text: reason, slot: 0, source: 'camera' } }),
    write: (next: string) => change({ text: next }),
    name: (next: string) => change({ topic: next }),
    place: (next: PhotoPoint | undefined) => {
      // Asks the ref, so a mark can't move once sending has begun, even before the next render.
      if (!isSaved && !isBusy.current) change({ point: next });
    },
    replace: () => change({ page: 'sources', overlay: undefined, error: '' }),
    show: (next: Draft['overlay'], looked = draft.looked) => {
      keyboard.dismiss();
      change({ overlay: next, looked });
    },
    toggleOptions: () => {
      keyboard.dismiss();
      change({ overlay: overlay === 'options' ? undefined : 'options' });
    },
    // Reads the latest list, as two photos may report in the same moment and one address would
    // otherwise be lost.
    drawn: (url: string) => setDraft(now => ({ ...now, ready: [...now.ready, url] })),
    notDrawn: (slot: Slot) =>
      change({ overlay: undefined, failure: { text: PHOTO_UNREADABLE, slot, source: 'gallery', isBroken: true } }),
  };
}

/** Whether the camera is to blame: then people are led to the gallery. */
export const isCameraFailure = (text: string) => text === REFUSED || text === CAMERA_UNAVAILABLE;

function usePreparedPhotos() {
  const [photos, setPhotos] = useState<readonly PreparedPhoto[]>([]);
  const held = useRef(photos);
  // Made once, so the effect below runs its cleanup when the hook goes and not at every change.
  // Photos are compared as objects: with A and B held, `keep([A, C])` disposes of B alone.
  const [keep] = useState(() => (next: readonly PreparedPhoto[]) => {
    for (const photo of held.current) if (!next.includes(photo)) photo.dispose();
    held.current = next;
    setPhotos(next);
  });
  useEffect(() => () => keep([]), [keep]);
  return { photos, keep };
}
