export const SOURCE_GONE = 'Исходное видео больше не хранится. Выберите его ещё раз.';

/** Where picked videos wait to be encoded. It lies outside of `files`, where one long write holds up all others. */
export const sourceFolder = async () =>
  (await navigator.storage.getDirectory()).getDirectoryHandle('video-sources', { create: true });
