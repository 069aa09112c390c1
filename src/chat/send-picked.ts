import { settlesWithin } from '@/basics/settles-within';
import { GroupAudienceChangedError, GroupRevisedError } from '@/chat/groups/conversation/errors';
import { canStreamGroupVideos, openGroupVideoSource } from '@/chat/groups/video/picked-source';
import type { GroupVideoSource } from '@/chat/groups/video/streaming-send';
import { awaitLocalMessageSave } from '@/chat/local-save';
import type { OpenChat } from '@/chat/open-chat';
import type { Attachment } from '@/core/formats/attachment';
import { attachmentMaxBytes } from '@/core/formats/attachment-limits';
import { MOST_IMAGES } from '@/core/formats/image-album';
import { t } from '@/core/i18n/language';
import { type AttachmentTask, enqueueAttachmentJob } from '@/core/storage/media/attachment-jobs';
import type { MessageOptions } from '@/model/messages/message-records';
import { ORIGINAL_MEDIA_QUALITY_SETTINGS } from '@/net/api/records/media-quality';
import { askBeforeLeaving } from '@/platform/app-leaving';
import { prepareNativeAttachment } from './media/prepare/attachment';
import { attachmentPreview } from './media/prepare/delivery-preview';
import { type PickedFile, releasePicked } from './media/prepare/picked-file';
import { fetchMediaQualitySettings } from './media/quality/quality-settings';
import type { OutgoingIntent } from './outgoing-intent';
import { dispatchPersonalPickedMedia } from './picked-media';

/** A file on its way into a chat, with the id of its message, and the time of its place. */
export type PickedForChat = {
  readonly file: PickedFile;
  readonly id: string;
  readonly time?: number | undefined;
};

/** What the next run of the app goes on with if this one is killed before the messages are stored. */
type PickedNote = {
  /** Where the next run finds the files. One that stays where it is belongs to whoever made the note. */
  readonly addresses: ReadonlyMap<PickedFile, string>;
  /** All of it stands in the queue: what leaves that from now on is done. */
  follow(): void;
};
/** Resolves when it is noted what is to be sent; with nothing where that isn't possible. */
export type NotePicked = (
  chat: OpenChat,
  picked: readonly PickedForChat[],
  options?: MessageOptions,
) => Promise<PickedNote | undefined>;

/** So long people wait for a note: a file that lies in another app, or on the net, may take very long to be copied. */
export const LONGEST_NOTE_MS = 5000;

let notePicked: NotePicked | undefined;
export function providePickedNotes(note: NotePicked | undefined): void {
  notePicked = note;
}

/** How a chat sends what was picked for it. Each calls `saved` when the message is stored. */
export type PickedMediaSender = {
  /** The conversation. */
  scope: Pick<OpenChat, 'reserveOutgoing'> & Partial<Pick<OpenChat, 'closed' | 'departures'>>;
  /** Takes the place of a file whose message has its id already. */
  reserve?(file: PickedFile): OutgoingIntent;
  onSend(meta: Attachment, bytes: Uint8Array, saved: () => void, place: OutgoingIntent): Promise<void>;
  /** Only where videos are sent while they are being encoded. */
  onSendVideo?:
    | ((file: PickedFile, isOriginal: boolean, saved: () => void, place: OutgoingIntent) => Promise<void>)
    | undefined;
  /** The same in a group. `open` begins to encode the video. */
  onGroupVideo?:
    | ((
        open: () => Promise<GroupVideoSource>,
        caption: string | undefined,
        saved: () => void,
        place: OutgoingIntent,
        signal: AbortSignal,
      ) => Promise<void>)
    | undefined;
  note?: ((picked: readonly PickedForChat[]) => ReturnType<NotePicked> | undefined) | undefined;
  /** Comes right before a file is prepared. A failure of it is one of the file. */
  begin?(file: PickedFile): Promise<void>;
  /** The files stay the caller's. */
  keepsFiles?: boolean;
};

/** The way of a chat: videos leave while they are being encoded, where this device can do that. */
export function pickedMediaSender(chat: OpenChat, options?: MessageOptions): PickedMediaSender {
  return {
    scope: chat,
    note: picked => notePicked?.(chat, picked, options),
    onSend: (meta, bytes, saved, place) => chat.sendAttachment(meta, bytes, options, saved, place),
    ...(chat.streamsVideo && {
      onSendVideo(source, hd, saved, place) {
        const delivery = attachmentPreview(source.uri, 'video', new AbortController().signal);
        return chat.sendStreamingVideo!({ source, hd, delivery, options, saved, place });
      },
    }),
    ...(chat.sendStreamingGroupVideo &&
      canStreamGroupVideos() && {
        onGroupVideo: (open, caption, saved, place, signal) =>
          chat.sendStreamingGroupVideo!(open, caption, options ?? {}, saved, place, signal),
      }),
  };
}

/**
 * Takes a place in the chat for each file and leaves the rest to the queue of the whole app, which goes on when the chat is
 * left. The files are the queue's from then on; after a failure, which comes at once, they still belong to the caller. Resolves
 * when the chat shows them, and that is not before they are noted: what people see there isn't lost with the app.
 */
export function sendPicked(picked: readonly PickedFile[], sender: PickedMediaSender): Promise<void> {
  const { reserve = () => sender.scope.reserveOutgoing() } = sender;
  const places: OutgoingIntent[] = [];
  try {
    for (const file of picked) {
      const place = reserve(file);
      places.push(place);
      // A film may take minutes, and wait for others before: what comes after it leaves before it.
      if (file.kind === 'video') place.deferPreparationFailure();
    }
  } catch (error) {
    for (const place of places) place.cancel();
    throw error;
  }
  const ids = places.map(({ id }) => id);
  return enqueueNoted(withAlbums(picked, ids), places, sender);
}

/**
 * Photos that are sent together stand together, as many as an album takes. What an earlier run has left of them keeps its
 * place, however few that are. `ids` are those of their messages.
 */
export function withAlbums(picked: readonly PickedFile[], ids: readonly string[]): readonly PickedFile[] {
  if (!picked.every(({ kind, album }) => kind === 'image' && !album)) return picked;
  return picked.map((file, place) => {
    const index = place % MOST_IMAGES;
    const first = place - index;
    const count = Math.min(picked.length - first, MOST_IMAGES);
    return count < 2 ? file : { ...file, album: { id: ids[first]!, index, count } };
  });
}

async function enqueueNoted(
  picked: readonly PickedFile[],
  places: readonly OutgoingIntent[],
  sender: PickedMediaSender,
): Promise<void> {
  const { scope } = sender;
  const cleared = scope.departures?.cleared;
  const noting = sender.note?.(
    picked.map((file, index) => {
      const { id, time } = places[index]!;
      return { file, id, time };
    }),
  );
  let note: PickedNote | undefined;
  const noted = noting?.then(
    made => {
      note = made;
    },
    () => {},
  );
  if (noted) await settlesWithin(noted, LONGEST_NOTE_MS);
  picked.forEach((file, index) => {
    const task = taskOf(file, places[index]!, sender, () => note?.addresses.get(file));
    // The chat was cleared meanwhile, or the profile closed, whose next run sends what is noted.
    if (scope.closed || cleared?.aborted) void task.dispose();
    else enqueueAttachmentJob(task);
  });
  void noted?.then(() => note?.follow());
}

function taskOf(
  file: PickedFile,
  reserved: OutgoingIntent,
  { scope, onSend, onSendVideo, onGroupVideo, begin, keepsFiles }: PickedMediaSender,
  notedAddress: () => string | undefined,
): AttachmentTask {
  const { kind, uri, name, caption, album, originalMedia = false, roundVideo } = file;
  let isOriginal = originalMedia || !!file.originalPhoto;
  /** The user gives up on a smaller film: one that this device can't read has no other way. */
  let isLeftAlone = false;
  let place: OutgoingIntent | undefined = reserved;
  const takePlace = () => (place ??= scope.reserveOutgoing());

  // A browser can't keep the largest films.
  const allowLeaving = keepsFiles || notedAddress() ? undefined : askBeforeLeaving();

  const send = async (signal: AbortSignal) => {
    const isUnchanged = kind === 'file' || isOriginal;
    const settings = isUnchanged ? ORIGINAL_MEDIA_QUALITY_SETTINGS : await fetchMediaQualitySettings(signal);
    const wanted = { ...file, originalPhoto: kind === 'image' && isOriginal, originalMedia: isOriginal };
    const { meta, bytes } = await prepareNativeAttachment(wanted, settings, signal);
    // The next file's turn comes as soon as this one is stored, while it is still being uploaded.
    await awaitLocalMessageSave(saved => onSend(album ? { ...meta, album } : meta, bytes, saved, takePlace()));
  };
  const sendToGroup = async (signal: AbortSignal): Promise<void> => {
    const own = takePlace();
    const open = () => openGroupVideoSource(file, isOriginal, signal);
    try {
      await awaitLocalMessageSave(saved => onGroupVideo!(open, caption, saved, own, signal));
    } catch (error) {
      // Somebody has left, or has another photo.
      if (error instanceof GroupRevisedError) return sendToGroup(signal);
      if (error instanceof GroupAudienceChangedError) {
        // The place was for the members of then. Whoever tries again means those who are there by that time.
        own.cancel();
        place = undefined;
      }
      throw error;
    }
  };
  const sendVideo =
    onSendVideo && (() => awaitLocalMessageSave(saved => onSendVideo(file, originalMedia, saved, takePlace())));
  return {
    scope,
    // What was just recorded has no name that would tell anybody anything.
    name: roundVideo ? t('Видео') : name,
    caption,
    url: uri,
    kind,
    album,
    async dispose() {
      allowLeaving?.();
      place?.cancel();
      if (!keepsFiles && notedAddress() !== uri) await releasePicked(file);
    },
    ...(kind !== 'file' &&
      !roundVideo && {
        useOriginal() {
          isOriginal = true;
          // A larger one can leave in no other way than smaller.
          isLeftAlone = file.size <= attachmentMaxBytes(kind);
        },
      }),
    async work(signal) {
      try {
        await begin?.(file);
        await dispatchPersonalPickedMedia({
          file,
          video: isLeftAlone ? undefined : onGroupVideo ? () => sendToGroup(signal) : sendVideo,
          legacy: () => send(signal),
        });
      } catch (error) {
        place?.deferPreparationFailure();
        throw error;
      }
    },
  };
}
