/*
 * Turns a picked file into the bytes and the description that are sent. The size is checked first,
 * then the file is compressed if a policy asks for it, read, hashed and given a preview.
 * Everything in the description is taken from the final bytes, so the steps after compression
 * can't change places freely. A temporary file made on the way is removed at the end, whether or
 * not the preparation succeeded, and a trace records how it went.
 */
import { throwIfAborted } from '@/basics/abort';
import { isIntegerWithin } from '@/basics/record-checks';
import { digestFile } from '@/core/crypto/codecs';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import {
  attachmentMaxBytes,
  attachmentSizeError,
  attachmentSourceSizeError,
  partCount,
} from '@/core/formats/attachment-limits';
import { fastStartEncodedMp4 } from '@/core/formats/mp4-fast-start';
import { temporaryFileBytes } from '@/core/storage/cache/file-size';
import { beginMediaTransferTrace, type MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import {
  MediaCompressionError,
  type MediaCompressionPolicy,
  mediaCompressionPolicyForQuality,
} from '@/net/api/records/compression-policy';
import type { MediaQualitySettings } from '@/net/api/records/media-quality';
import { files } from '@/platform/files';
import {
  compressPhoto,
  compressVideo,
  roundVideoPolicy,
  type SentFile,
  type Source,
  type VideoPurpose,
} from './compression';
import { attachmentPreview } from './delivery-preview';
import { CANCELLED } from './native-run';
import { discardPicked, type PickedFile } from './picked-file';

export type PreparedAttachment = { meta: Attachment; bytes: Uint8Array };

const LONGEST_NAME = 180;

/**
 * Makes a picked file what is sent: within the limits, as small as the settings want it, with its digest and a tiny preview.
 * The picked file stays. `story`: how a status is compressed.
 */
export async function prepareNativeAttachment(
  file: PickedFile,
  settings: MediaQualitySettings,
  signal: AbortSignal,
  story?: MediaCompressionPolicy,
): Promise<PreparedAttachment> {
  const trace = beginMediaTransferTrace('prepare');
  try {
    const prepared = await prepare(file, settings, signal, story, trace);
    trace.finish('ok', prepared.bytes.length);
    return prepared;
  } catch (error) {
    // Whatever the error was, an aborted signal makes the trace say 'cancelled'.
    trace.finish(signal.aborted ? 'cancelled' : 'error');
    // Only the 'unsupported' code gets a sentence of its own; every other error goes on as the
    // same object, so callers can still recognise an outage.
    const isUnsupported = error instanceof MediaCompressionError && error.code === 'unsupported';
    throw isUnsupported ? new Error('Сжатие этого файла недоступно на этом устройстве. Файл не отправлен.') : error;
  }
}

async function prepare(
  file: PickedFile,
  settings: MediaQualitySettings,
  signal: AbortSignal,
  story: MediaCompressionPolicy | undefined,
  trace: MediaTransferTrace,
): Promise<PreparedAttachment> {
  const { uri, kind, caption, roundVideo = false } = file;
  throwIfAborted(signal, CANCELLED);
  const isLimited = roundVideo || story !== undefined;
  const policy = story ?? chatPolicy(file, settings);
  // The stricter of the policy's and the attachment's limits applies. Without a policy the first
  // is infinity, so the second decides.
  const limit = Math.min(policy?.maxOutputBytes ?? Number.POSITIVE_INFINITY, attachmentMaxBytes(kind, isLimited));
  const requireFitting = (bytes: number) => {
    if (bytes > limit) throw new Error(attachmentSizeError(kind, isLimited));
  };

  const endPreparation = trace.span('prepare');
  const bytes = await sourceBytes(file);
  // A source that will be compressed may be larger than what can be sent: the policy's input limit
  // counts here, and the result is held to `limit` below. An empty file passes this check.
  if (!isIntegerWithin(bytes, 0, policy?.maxInputBytes ?? limit)) {
    const isCompressed = kind === 'video' && !isLimited && policy?.mode === 'required';
    throw new Error(isCompressed ? attachmentSourceSizeError(kind) : attachmentSizeError(kind, isLimited));
  }
  const purpose = story ? 'story' : roundVideo ? 'round' : 'chat';
  // Without a policy the picked file itself is sent. Compression may hand it back too, so the code
  // below compares addresses to learn whether a new file was made.
  const sent = policy ? await compress({ ...file, bytes }, policy, purpose, signal) : file;
  endPreparation();

  try {
    // Checked before reading, so that a result that is too large isn't loaded into memory. For an
    // unchanged file the size found above is used again.
    requireFitting(sent.uri === uri ? bytes : await temporaryFileBytes(sent.uri));
    const endReading = trace.span('read');
    const read = await files.read(sent.uri);
    // Only a newly encoded chat video is rearranged; originals, round videos and statuses keep
    // their bytes.
    const isEncoded = sent.uri !== uri && sent.mime === 'video/mp4' && !isLimited;
    // It plays before all of it has arrived.
    const content = isEncoded ? fastStartEncodedMp4(read) : read;
    endReading();
    throwIfAborted(signal, CANCELLED);
    // Checked again on the real content, whose length may differ from the size measured before.
    requireFitting(content.length);
    const endDigest = trace.span('digest');
    // Must come after the rearranging, since the digest has to match the bytes that are sent.
    const digest = await digestFile(content);
    endDigest();
    // Drawn from the file that leaves, not from the picked one, and while it still exists. A
    // status has none.
    const delivery = story ? undefined : await attachmentPreview(sent.uri, kind, signal);
    throwIfAborted(signal, CANCELLED);
    const meta = parseAttachment({
      name: safeFileName(sent.name),
      mime: sent.mime,
      kind,
      bytes: content.length,
      parts: partCount(content.length),
      digest,
      caption,
      delivery,
      roundVideo: roundVideo || undefined,
    });
    return { meta, bytes: content };
  } finally {
    // The content is in memory by now, so the new file can go; the picked one is left to the
    // caller.
    if (sent.uri !== uri) await discardPicked(sent.uri);
  }
}

/** A video that stays where the phone has it can't be measured there. */
function sourceBytes({ uri, kind, size }: PickedFile): Promise<number> | number {
  return kind === 'video' && uri.startsWith('content://') ? size : temporaryFileBytes(uri);
}

function chatPolicy(
  { kind, originalPhoto, originalMedia, roundVideo }: PickedFile,
  settings: MediaQualitySettings,
): MediaCompressionPolicy | undefined {
  // Plain files have no policy, so they are never compressed and only the size limit applies.
  if (kind === 'file') return undefined;
  const policy = mediaCompressionPolicyForQuality(settings, kind, originalPhoto, originalMedia);
  return roundVideo ? roundVideoPolicy(policy) : policy;
}

function compress(
  source: Source,
  policy: MediaCompressionPolicy,
  purpose: VideoPurpose,
  signal: AbortSignal,
): Promise<SentFile> {
  if (source.kind === 'image') return compressPhoto(source, policy, signal);
  return compressVideo(source, policy, purpose, signal);
}

/** A name that is too long keeps its ending: by that a phone knows what opens the file. */
function safeFileName(name: string): string {
  // Control characters and slashes become '_', one for one, and an empty name becomes 'file'.
  const safe = name.replace(/[\u0000-\u001f\\/]/g, '_') || 'file';
  const [ending = ''] = safe.match(/\.[^.]{1,16}$/) ?? [];
  // The ending's length is taken off before cutting, so a name that was too long ends up with
  // exactly 180 characters.
  return safe.length > LONGEST_NAME ? safe.slice(0, LONGEST_NAME - ending.length) + ending : safe;
}
