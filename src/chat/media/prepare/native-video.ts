/*
 * Encodes and inspects videos through the native module, choosing the native method by the
 * policy's duration and byte limits. Both paths go through `runNative`, so an abort outranks any
 * other result. Encoding also holds a cache reservation, which deletes the new file after a
 * failure. Errors of either path leave through `nativeVideoFailure`, which keeps outages and
 * reduces the rest to a fixed set of texts.
 */
import { isOutage } from '@/basics/outage';
import { isIntegerWithin } from '@/basics/record-checks';
import { FILE_MAX_BYTES } from '@/core/formats/attachment';
import { ORDINARY_VIDEO_MAX_BYTES, ORDINARY_VIDEO_SOURCE_MAX_BYTES } from '@/core/formats/attachment-limits';
import { mediaModule, type NativeVideoFacts } from '@/native/media-module';
import type { MediaCompressionPolicy } from '@/net/api/records/compression-policy';
import { runNative } from './native-run';
import { createTemporaryFile } from './temporary-file';

const NEEDS_UPDATE = 'Обновите Rivu для отправки видео больше 20 МБ.';
const DEFAULTS = {
  inspect: 'Не удалось открыть видео истории. Выберите другой файл.',
  encode: 'Не удалось сжать файл. Файл не отправлен.',
} as const;

/** What people are told; everything else that a device says of a video means nothing to them. */
const TOLD = [
  'Подготовка файла отменена. Файл не отправлен.',
  DEFAULTS.inspect,
  DEFAULTS.encode,
  'Сжатие заняло слишком много времени. Файл не отправлен.',
  'Максимальный размер одного файла — 20 МБ.',
  'Максимальный размер одного видео — 100 МБ.',
  NEEDS_UPDATE,
  'Настройки сжатия некорректны. Файл не отправлен.',
  'Видео превышает допустимую длительность.',
];

/**
 * Matches by `includes`, so a known text is found even inside a longer message, and the first
 * match in `TOLD` wins. An internal text such as "No such limit" matches nothing and becomes the
 * stage's default.
 */
export function nativeVideoFailure(error: unknown, stage: keyof typeof DEFAULTS): Error {
  if (error instanceof Error && isOutage(error)) return error;
  const said = error instanceof Error ? error.message : String(error);
  return new Error(TOLD.find(text => said.includes(text)) ?? DEFAULTS[stage]);
}

/** Encodes a video into a new MP4 and answers its address. `isRound`: the square in its middle. */
export async function prepareNativeVideo(
  uri: string,
  policy: MediaCompressionPolicy,
  isRound: boolean,
  signal: AbortSignal,
): Promise<string> {
  try {
    return await createTemporaryFile(policy.maxOutputBytes, own =>
      runNative(signal, async key => {
        const encoded = await encode(key, uri, policy, isRound);
        // Claimed before returning, because `runNative` checks the signal once more afterwards: an
        // abort noticed there must still delete the finished file.
        own(encoded);
        return encoded;
      }),
    );
  } catch (error) {
    throw nativeVideoFailure(error, 'encode');
  }
}

function encode(
  key: string,
  uri: string,
  { video, maxInputBytes: inputMaxBytes, maxOutputBytes: outputMaxBytes }: MediaCompressionPolicy,
  isRound: boolean,
): Promise<string> {
  const module = mediaModule();
  const { maxEdge: edge, maxShortEdge: shortEdge = edge, frameRate, maxDurationSeconds: duration } = video;
  const { videoBitsPerSecond: bitrate, audioBitsPerSecond: audioBitrate } = video;
  const limits = { edge, shortEdge, bitrate, audioBitrate, inputMaxBytes, outputMaxBytes };
  // No longest duration means a video for a chat. Only this branch passes on the frame rate.
  if (duration === null) {
    if (isRound) throw new Error('A round video needs a longest duration');
    if (!module.prepareChatVideo) throw new Error(NEEDS_UPDATE);
    return module.prepareChatVideo(key, uri, { ...limits, frameRate });
  }
  // This method is given no byte limits, so larger inputs need the one below. Round videos come
  // here whatever their input limit.
  if (isRound || inputMaxBytes <= FILE_MAX_BYTES) {
    return module.prepareVideo(key, uri, edge, shortEdge, bitrate, audioBitrate, duration, isRound);
  }
  if (!module.prepareVideoWithLimit) throw new Error(NEEDS_UPDATE);
  return module.prepareVideoWithLimit(key, uri, { ...limits, duration, round: isRound });
}

/** What a video of at most `limit` bytes says about itself. */
export function inspectNativeVideo(
  uri: string,
  signal: AbortSignal,
  limit = FILE_MAX_BYTES,
): Promise<NativeVideoFacts> {
  return inspect(signal, limit, ORDINARY_VIDEO_MAX_BYTES, () => {
    const module = mediaModule();
    return limit > FILE_MAX_BYTES ? module.inspectVideoWithLimit!(uri, limit) : module.inspectVideo(uri);
  });
}

/** The same for a video that is compressed for a chat, and may be larger. */
export function inspectNativeChatVideo(uri: string, signal: AbortSignal, limit: number): Promise<NativeVideoFacts> {
  // Differs from the ordinary inspection in its higher bound and in the native method that it
  // needs.
  return inspect(signal, limit, ORDINARY_VIDEO_SOURCE_MAX_BYTES, () => {
    const module = mediaModule();
    if (!module.inspectChatVideo) throw new Error(NEEDS_UPDATE);
    return module.inspectChatVideo(uri, limit);
  });
}

async function inspect(
  signal: AbortSignal,
  limit: number,
  highest: number,
  ask: () => Promise<NativeVideoFacts>,
): Promise<NativeVideoFacts> {
  try {
    // Checked before the module is asked, and inside the `try`, so that a limit of 0 or a fraction
    // also ends as the inspection's default text.
    if (!isIntegerWithin(limit, 1, highest)) throw new Error('No such limit');
    return await runNative(signal, ask);
  } catch (error) {
    throw nativeVideoFailure(error, 'inspect');
  }
}
