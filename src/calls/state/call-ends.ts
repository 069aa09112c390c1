/*
 * How a call ended, as people read it. The list of calls keeps these texts, and all that asks how a call ended goes by them.
 */

export const CALL_ENDED = 'Звонок завершён';
export const CALL_ENDED_BY_PEER = 'Собеседник завершил звонок';
export const CALL_DECLINED = 'Вы отклонили звонок';
export const CALL_MISSED = 'Пропущенный звонок';
export const CALL_TAKEN_BACK = 'Собеседник отменил звонок';
/** Before anybody here could answer or decline it. */
export const CALL_OVER = 'Звонок уже завершён';
export const CALL_ANSWERED_ELSEWHERE = 'Вы ответили на другом устройстве';
