/*
 * Turns a call's state into the one line that people read about it. A session without sound is
 * looked up in its own table first, and what that table lacks falls through to the texts for
 * calls. All texts are Russian keys that go through `t` at the end.
 */
import { t } from '@/core/i18n/language';
import { CALL_ENDED } from './call-ends';
import type { CallPhase, CallState } from './call-state';

const CALL: { readonly [phase in CallPhase]: string } = {
  idle: 'Готовы к звонку',
  preparing: 'Готовим звонок…',
  calling: 'Вызываем…',
  ringing: 'Идут гудки',
  incoming: 'Входящий звонок',
  connecting: 'Соединяем…',
  active: 'Вы разговариваете',
  ended: CALL_ENDED,
};

/** Of a session without sound. */
const CORRESPONDENCE: { readonly [phase in CallPhase]?: string } = {
  preparing: 'Готовим переписку…',
  calling: 'Предлагаем соединить переписку…',
  ringing: 'Ждём подтверждения переписки',
  incoming: 'Запрос на переписку',
  connecting: 'Соединяем переписку…',
  active: 'Переписка подключена',
};

/** How a call stands, in the language of the interface. */
export function callLabel(call: CallState): string {
  const { phase, voice, video, reason } = call;
  // The table has no text for `idle` and `ended`, so these two read the same with or without
  // sound.
  const written = voice ? undefined : CORRESPONDENCE[phase];
  if (written) return t(written);
  if (phase === 'active') return t(microphoneTrouble(call) ?? (video ? 'Видеозвонок' : CALL.active));
  if (phase === 'incoming' && video) return t('Входящий видеозвонок');
  // `||` rather than `??`: an empty reason, too, gives way to the text of the phase.
  return t((phase === 'ended' && reason) || CALL[phase]);
}

/** The way that sound and picture take. */
export function callRouteLabel({ route }: CallState): string {
  if (route === 'direct') return t('WebRTC · напрямую');
  if (route === 'turn') return t('TURN · через сервер');
  return t('Определяем маршрут…');
}

/**
 * The own microphone comes before the peer's, and a muted one is no trouble.
 */
function microphoneTrouble({ microphone, peerMicrophone }: CallState): string | undefined {
  if (microphone === 'recovering') return 'Восстанавливаем микрофон…';
  if (microphone === 'interrupted') return 'Ваш микрофон приостановлен';
  const isPeerSilent = peerMicrophone === 'interrupted' || peerMicrophone === 'recovering';
  return isPeerSilent ? 'Микрофон собеседника приостановлен' : undefined;
}
