import { isHex, isRecord, isTextWithin } from '@/basics/record-checks';
import { validTogetherEnvelopeCall } from '../messages/message-options';
import type { TogetherEnvelopeRef } from '../messages/message-records';

/** What an offer or an answer of a call carries. */
export type SessionDescription = {
  type: 'offer' | 'answer';
  sdp: string;
  /** The call's id. */
  session: string;
  voice: boolean;
  video?: boolean;
  audioFormat?: string;
  /** 2 when the candidates travel by themselves, in signals of their own. */
  iceProtocol?: 2;
  callRouting?: 'relay' | 'direct-preferred';
  /** The envelope that the two want to open together. */
  togetherEnvelope?: TogetherEnvelopeRef;
};

export const OPUS_FORMAT = 'opus-48000-mono-v1';
export const VIDEO_COMPATIBILITY_MESSAGE = 'Для видеозвонка обновите «RUVI» на обоих устройствах.';
export const LONGEST_SDP = 32_000;

const ONE_WAY = new Set(['a=inactive', 'a=recvonly', 'a=sendonly']);

/** Fails with a text for the user unless both sides can hold this call. */
export function assertSessionDescription(description: unknown): asserts description is SessionDescription {
  if (!hasSoundFields(description)) throw new Error('Неверное описание соединения.');
  const { type, voice, video, sdp, callRouting, togetherEnvelope } = description;
  if (togetherEnvelope !== undefined && !(type === 'offer' && voice && validTogetherEnvelopeCall(togetherEnvelope))) {
    throw new Error('Неверное приглашение к соединению.');
  }
  assertOpusDescription(description);
  if (callRouting !== undefined && callRouting !== 'relay' && callRouting !== 'direct-preferred') {
    throw new Error('Неверная настройка маршрута звонков.');
  }
  const videoSections = sdpSections(sdp).filter(([line]) => line!.startsWith('m=video '));
  if (video) {
    const [active, ...more] = videoSections.filter(([line]) => !/^m=video 0( |$)/.test(line!));
    if (!voice || !active || more.length > 0 || active.some(line => ONE_WAY.has(line))) {
      throw new Error(VIDEO_COMPATIBILITY_MESSAGE);
    }
  } else if (videoSections.length > 0) {
    throw new Error('Видеодорожка не соответствует выбранному голосовому звонку.');
  }
}

export function assertOpusDescription({
  voice,
  audioFormat,
  sdp,
}: Pick<SessionDescription, 'voice' | 'audioFormat' | 'sdp'>): void {
  if (!voice) return;
  const lines = sdpLines(sdp);
  if (
    (audioFormat && audioFormat !== OPUS_FORMAT) ||
    !lines.some(line => line.startsWith('m=audio ')) ||
    !lines.some(isOpusMapping)
  ) {
    throw new Error('Версии голосовой связи различаются. Обновите «RUVI» на обоих телефонах и повторите звонок.');
  }
}

export function sdpLines(sdp: string): string[] {
  return sdp.split(/\r?\n/);
}

/** The lines of each media section, its "m=" line first. */
function sdpSections(sdp: string): string[][] {
  const sections: string[][] = [];
  for (const line of sdpLines(sdp)) {
    if (line.startsWith('m=')) sections.push([line]);
    else sections.at(-1)?.push(line);
  }
  return sections;
}

export function isOpusMapping(line: string): boolean {
  return /^a=rtpmap:\d+ opus\/48000(\/2)?\r?$/i.test(line);
}

function hasSoundFields(value: unknown): value is SessionDescription {
  return (
    isRecord(value) &&
    isTextWithin(value.sdp, 0, LONGEST_SDP) &&
    isHex(value.session, 32) &&
    typeof value.voice === 'boolean' &&
    (value.type === 'offer' || value.type === 'answer') &&
    (value.video === undefined || typeof value.video === 'boolean') &&
    (value.iceProtocol === undefined || value.iceProtocol === 2)
  );
}
