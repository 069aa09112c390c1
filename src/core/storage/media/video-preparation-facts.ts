/*
 * Checks untrusted facts about a prepared chat video and copies them if every rule holds. Tables
 * of lowest and highest values describe the numeric members, and `isWithin` applies them to one
 * nested record at a time. A single unknown member or value out of bounds refuses the whole, so no
 * free text such as a file name gets through.
 */
import { isExactRecord, isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import { ORDINARY_VIDEO_MAX_BYTES, ORDINARY_VIDEO_SOURCE_MAX_BYTES } from '@/core/formats/attachment-limits';

type VideoSize = { bytes: number; width?: number; height?: number; durationMs?: number };
type Conversion = 'na' | 'transcoded' | 'transmuxed' | 'mixed';

/** How a chat video became the file that is sent. */
export type VideoPreparationFacts = {
  v: 1;
  kind: 'chat-video';
  /** The sender chose full quality. */
  hd: boolean;
  profile: 'original' | '480p' | '720p' | '1080p';
  mode: 'copy' | 'encode';
  input: VideoSize;
  /** What the encoder was asked for. */
  request?: { width: number; height: number; videoBitrate: number; audioBitrate: number; frameRate: 24 };
  output?: VideoSize;
  /** What the encoder reported. */
  export?: Partial<VideoSize> & {
    videoBitrate?: number;
    audioBitrate?: number;
    frames?: number;
    videoConversion?: Conversion;
    audioConversion?: Conversion;
  };
};

/**
 * Both ends are included.
 */
type Bounds = { readonly [member: string]: readonly [lowest: number, highest: number] };

/**
 * Optional wherever it is used, whereas the byte counts of input and output are required.
 */
const PICTURE: Bounds = { width: [1, 32_768], height: [1, 32_768], durationMs: [1, 86_400_000] };
const INPUT: Bounds = { bytes: [1, ORDINARY_VIDEO_SOURCE_MAX_BYTES] };
const OUTPUT: Bounds = { bytes: [1, ORDINARY_VIDEO_MAX_BYTES] };
/**
 * All five members are required. Equal ends allow just one value, so a frame rate of 30 is
 * refused.
 */
const REQUEST: Bounds = {
  width: [2, 1920],
  height: [2, 1920],
  videoBitrate: [64_000, 5_000_000],
  audioBitrate: [16_000, 192_000],
  frameRate: [24, 24],
};
/**
 * Passed as optional bounds, so an encoder may report any part of these; frames of 0 are still
 * refused.
 */
const EXPORT: Bounds = {
  ...OUTPUT,
  ...PICTURE,
  videoBitrate: [1, 100_000_000],
  audioBitrate: [1, 100_000_000],
  frames: [1, 30_000_000],
};
const PROFILES = ['original', '480p', '720p', '1080p'];
const CONVERSIONS = ['na', 'transcoded', 'transmuxed', 'mixed'];

/** A fresh copy of the facts, or nothing when any of them is out of its bounds. */
export function sanitizeVideoPreparationFacts(value: unknown): VideoPreparationFacts | undefined {
  // `hasOwn` also catches a member that is present but undefined, which is then checked like any
  // other value. Request and export are accepted only with mode "encode".
  if (
    !isExactRecord(value, ['v', 'kind', 'hd', 'profile', 'mode', 'input'], ['request', 'output', 'export']) ||
    value.v !== 1 ||
    value.kind !== 'chat-video' ||
    typeof value.hd !== 'boolean' ||
    !isOneOf(value.profile, PROFILES) ||
    (value.mode !== 'copy' && value.mode !== 'encode') ||
    !isWithin(value.input, INPUT, PICTURE) ||
    (Object.hasOwn(value, 'output') && !isWithin(value.output, OUTPUT, PICTURE)) ||
    (Object.hasOwn(value, 'request') && !(value.mode === 'encode' && isWithin(value.request, REQUEST))) ||
    (Object.hasOwn(value, 'export') && !(value.mode === 'encode' && isExport(value.export)))
  ) {
    return undefined;
  }
  // The nested records hold only numbers and words, so copying one level down is enough to share
  // nothing with the input.
  const copy = Object.entries(value).map(([member, held]) => [member, isRecord(held) ? { ...held } : held]);
  return Object.fromEntries(copy) as VideoPreparationFacts;
}

/**
 * The record may have no member outside the two tables, so the lookup of its bounds can't miss.
 */
function isWithin(value: unknown, required: Bounds, optional: Bounds = {}): boolean {
  const bounds: Bounds = { ...required, ...optional };
  return (
    isExactRecord(value, Object.keys(required), Object.keys(optional)) &&
    Object.entries(value).every(([member, held]) => isIntegerWithin(held, ...bounds[member]!))
  );
}

/**
 * The two conversions are words and are taken out before the rest is checked as numbers. A missing
 * one counts as "na" for the check only; the copy doesn't gain it.
 */
function isExport(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { videoConversion = 'na', audioConversion = 'na', ...numbers } = value;
  return (
    isOneOf(videoConversion, CONVERSIONS) && isOneOf(audioConversion, CONVERSIONS) && isWithin(numbers, {}, EXPORT)
  );
}
