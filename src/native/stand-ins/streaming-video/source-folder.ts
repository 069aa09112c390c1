export const SOURCE_GONE = 'Исходное видео больше не хранится. Выберите его ещё раз.';

/** Not under the addresses of `files`: there one long write would hold up all others. */
export const sourceFolder = async () =>
  (await navigator.storage.getDirectory()).getDirectoryHandle('video-sources', { create: true });
