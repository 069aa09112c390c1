import { isStartCallFailure } from '@/calls/state/call-state';

const NOT_CONNECTED = /^Не удалось (соединить звонок|восстановить соединение)|Позвоните ещ[её] раз/;

/** What the list says of a call, still to be translated. One that never came about asks to be placed again. */
export function callHistorySummary(reason: string, duration: number): { label: string; minutes?: number } {
  if (isStartCallFailure(reason) || NOT_CONNECTED.test(reason)) return { label: 'Позвоните ещё раз' };
  return duration > 0 ? { label: reason, minutes: Math.ceil(duration / 60) } : { label: reason };
}
