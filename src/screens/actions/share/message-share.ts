import { language, t } from '@/core/i18n/language';
import { secondMeanings } from '@/core/i18n/second-meanings.words';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { acquireMediaResource } from '@/core/storage/cache/media-resources';
import { voiceFileName } from '@/core/storage/media/prepared-media-identity';
import { withoutPacket } from '@/model/activities/packet-text';
import type { ChatMessage } from '@/model/messages/message-records';
import { savingModule } from '@/native/saving';
import { shareSheet } from '@/platform/share-sheet';
import { type CopySaving, chooseSaving, copyForExternalApp } from '@/screens/media/resource/external-copy';
import { assertFileRelayLimit } from './relay-limit';

/** What is ready for other apps. */
export type MessageShare = {
  share(): Promise<void>;
  /** For a file: false when the user gave up. `save`: how several are saved. */
  save?(save?: CopySaving): Promise<boolean>;
  /** Deletes the copy, unless another app has got it. */
  dispose(): void;
  externalFile?: { uri: string; mime: string };
  /** Another app gets the file by its address: the copy stays. */
  handOff?(): void;
};

/** `source`: the chat that the message is in. */
export async function prepareMessageShare(
  source: MediaSource | undefined,
  message: ChatMessage,
): Promise<MessageShare> {
  const { text, attachment, voice } = message;
  const file = attachment ?? (voice && { name: voiceFileName(voice.mime), mime: voice.mime, kind: 'file' as const });
  if (!file) return { share: () => shareSheet.shareText(withoutPacket(text), t('Текст скопирован')), dispose() {} };
  if (!(await shareSheet.available())) throw new Error('Меню отправки недоступно на этом устройстве.');
  if (!source) throw new Error('Диалог не готов.');
  // What can be played of it already is no whole film.
  if (message.mediaV2?.state === 'open') throw new Error('Файл ещё загружается.');

  const { name, mime, kind } = file;
  // Held as long as the copy: in a browser that is read where the original lies.
  const { promise, release } = acquireMediaResource(source, message);
  try {
    const copy = await copyForExternalApp((await promise).url, name);
    let saving = Promise.resolve(false);
    return {
      externalFile: { uri: copy.uri, mime },
      handOff: copy.handOver,
      share() {
        copy.handOver();
        return shareSheet.shareFile(copy.uri, { mimeType: mime, dialogTitle: secondMeanings.share[language()] });
      },
      async save(given) {
        const save = given ?? (await chooseSaving());
        if (!save) return false;
        saving = save(copy, name, mime, kind);
        return saving;
      },
      dispose() {
        // Whoever leaves the chat while a film is being saved still gets it.
        void saving.then(copy.dispose, copy.dispose);
        release();
      },
    };
  } catch (error) {
    release();
    throw error;
  }
}

/** Several files for one other app, in their order. */
export async function prepareMessagesShare(
  source: MediaSource | undefined,
  messages: readonly ChatMessage[],
): Promise<MessageShare> {
  assertFileRelayLimit(messages);
  const [first, ...others] = messages;
  if (!first) throw new Error('Выберите файл.');
  if (!others.length) return prepareMessageShare(source, first);
  const shares: MessageShare[] = [];
  const dispose = () => {
    for (const share of shares) share.dispose();
  };
  try {
    for (const message of messages) {
      shares.push(await prepareMessageShare(source, message));
      if (!shares.at(-1)!.externalFile) throw new Error('Выберите файлы для отправки.');
    }
  } catch (error) {
    dispose();
    throw error;
  }
  const files = shares.map(({ externalFile }) => externalFile!);
  return {
    async share() {
      for (const share of shares) share.handOff?.();
      const [uris, mimes] = [files.map(({ uri }) => uri), files.map(({ mime }) => mime)];
      await savingModule().shareFiles(uris, mimes, secondMeanings.share[language()]);
    },
    dispose,
  };
}
