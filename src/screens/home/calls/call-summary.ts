import { isStartCallFailure } from '@/calls/state/call-state';

const NOT_CONNECTED = /^Не удалось (соединить звонок|восстановить соединение)|Позвоните ещ[её] раз/;

/** What the list says of a call, still to be translated. One that never came about asks to be placed again, a talk that broke off doesn't. */
export function callHistorySummary(reason: string, duration: number): { label: string; minutes?: number } {
  const hasFailed = isStartCallFailure(reason) || NOT_CONNECTED.test(reason);
  if (duration <= 0) return { label: hasFailed ? 'Позвоните ещё раз' : reason };
  return { label: hasFailed ? 'Звонок завершён' : reason, minutes: Math.ceil(duration / 60) };
}
