/** Ringtones with a length worth showing. `url` is where the app's site keeps the same sound. */
export const softRingtones = {
  'soft-light': { name: 'Мягкий свет', seconds: 16, url: '/alerts/soft-light-v1.mp3' },
} as const;

/** In the order in which they are offered, as all names here. Translated where they are shown. */
export const ringtoneNames = {
  'neutral-call': 'По умолчанию · нейтральный звонок',
  'soft-light': softRingtones['soft-light'].name,
  classic: 'Классический телефон',
} as const;

/** Ringtones that only the phone's app offers. */
export const selectedNativeRingtones = {
  R30: 'Маримба · Домой',
  R34: 'Воздух · Искра',
  R40: 'Воздух · Домой',
} as const;

export const messageToneNames = {
  drop: 'Капля',
  'neutral-message': 'Нейтральный сигнал',
  'soft-dot': 'Мягкая точка',
  'quiet-drop': 'Тихая капля',
  'light-pair': 'Лёгкая пара',
  'muted-bell': 'Приглушённый колокольчик',
  'text-tone': 'Лёгкий сигнал',
  standard: 'Два сигнала',
  pop: 'Короткий Pop',
  bell: 'Звонкий колокольчик',
  chime: 'Чистый перезвон',
} as const;

export type RingtoneId = keyof typeof ringtoneNames | keyof typeof selectedNativeRingtones;
export type MessageToneId = keyof typeof messageToneNames;

/** True only for the table's own entries: "toString" is no tone. */
export function isToneOf<Table extends object>(table: Table, id: unknown): id is keyof Table {
  return typeof id === 'string' && Object.hasOwn(table, id);
}
