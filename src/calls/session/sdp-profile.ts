import { isOpusMapping, sdpLines } from '@/model/calls/session-description';

export const MAX_CALL_VIDEO_BITRATE = 2_500_000;
const USUAL_VIDEO_BITRATE = 900_000;
const LOWEST_VIDEO_BITRATE = 40_000;
/** From here on the picture is worth a larger one of the camera. */
export const LARGE_PICTURE_BITRATE = 1_200_000;
const OPUS_PARAMETERS = 'minptime=10;useinbandfec=1;usedtx=1;stereo=0;sprop-stereo=0;maxaveragebitrate=64000';

/** Leaves the voice one codec, Opus, with the parameters that all our apps send. */
export function opusDescription<Description extends { sdp?: string }>(
  description: Description,
): Description & { sdp: string } {
  if (!description.sdp) throw new Error('Не удалось подготовить голосовой звонок.');
  let hasVoice = false;
  const sdp = rewriteSections(description.sdp, 'm=audio ', ([media, ...lines]) => {
    hasVoice = true;
    const payload = /^a=rtpmap:(\d+)/.exec(lines.find(isOpusMapping) ?? '')?.[1];
    if (!payload) throw new Error('Браузер не поддерживает голосовой кодек Opus.');
    const kept = lines.filter(line => {
      const subject = /^a=(?:rtpmap|fmtp|rtcp-fb):(\d+)\b/.exec(line)?.[1];
      return (subject === undefined || subject === payload) && !/^a=(fmtp|ptime|maxptime):/.test(line);
    });
    const opusAlone = [...media!.split(' ').slice(0, 3), payload].join(' ');
    return [opusAlone, ...kept, `a=fmtp:${payload} ${OPUS_PARAMETERS}`, 'a=ptime:20'];
  });
  if (!hasVoice) throw new Error('В соединении нет голосовой дорожки.');
  return { ...description, sdp };
}

/** Tells the other side how much picture it may send, in bits a second. */
export function videoDescription<Description extends { sdp: string }>(
  description: Description,
  bitrate?: number,
): Description {
  if (!description.sdp) return description;
  const bound = boundedCallVideoBitrate(bitrate);
  const sdp = rewriteSections(description.sdp, 'm=video ', lines => {
    const kept = lines.filter(line => !/^b=(AS|TIAS):/.test(line));
    const connection = kept.findIndex(line => line.startsWith('c='));
    const place = Math.max(0, connection) + 1;
    return [...kept.slice(0, place), `b=AS:${Math.ceil(bound / 1000)}`, `b=TIAS:${bound}`, ...kept.slice(place)];
  });
  return { ...description, sdp };
}

export function boundedCallVideoBitrate(bitrate = USUAL_VIDEO_BITRATE): number {
  const wanted = Number.isFinite(bitrate) && bitrate > 0 ? Math.floor(bitrate) : USUAL_VIDEO_BITRATE;
  return Math.min(MAX_CALL_VIDEO_BITRATE, Math.max(LOWEST_VIDEO_BITRATE, wanted));
}

/** The picture to ask of the camera when at most that many bits a second may be sent. */
export function callVideoCaptureProfile(ceiling?: number): { width: number; height: number; frameRate: number } {
  return boundedCallVideoBitrate(ceiling) >= LARGE_PICTURE_BITRATE
    ? { width: 1280, height: 720, frameRate: 24 }
    : { width: 640, height: 480, frameRate: 24 };
}

/** Every section that begins with `kind`, rewritten; the others stay as they are, to the byte. */
function rewriteSections(sdp: string, kind: string, rewrite: (lines: string[]) => string[]): string {
  return sdp
    .split(/(?=^m=)/m)
    .map(section => (section.startsWith(kind) ? `${rewrite(sdpLines(section.trimEnd())).join('\r\n')}\r\n` : section))
    .join('');
}
