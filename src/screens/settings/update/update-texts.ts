/*
 * Turns the codes, stages and phases of the updater into what people read. The tables hold Russian
 * texts, and the functions translate them with `t` when called, not when the module loads. An
 * empty result means that there is nothing to show, which the panel relies on to leave out a line.
 */
import type { SigningUpdateSnapshot } from '@/android/update/updater-state';
import { t } from '@/core/i18n/language';

const UNCONFIRMED = 'Не удалось подтвердить установленную версию. Установка обновления заблокирована.';
/**
 * Exported because the panel also shows it without any error, when a call blocks the `transition`
 * stage.
 */
export const CALL_FIRST = 'Завершите звонок или запись, чтобы продолжить обновление.';
const UNAVAILABLE = 'Не удалось проверить обновление на этом устройстве. Попробуйте снова.';
const INTERRUPTED = 'Загрузка прервана. Оставьте Rivu открытым и попробуйте снова.';
const NOT_INSTALLED = 'Обновление пока не установлено. Можно повторить установку.';

/**
 * An empty text here differs from a missing code: `BOOTSTRAP_REQUIRED` is known and stays silent,
 * while a code that isn't listed gets the general failure text.
 */
const errors: { readonly [code: string]: string | undefined } = {
  UNTRUSTED_SIGNING_STATE: UNCONFIRMED,
  MISSING_SIGNING_INFO: UNCONFIRMED,
  PACKAGE_QUERY_FAILED: UNCONFIRMED,
  // The text of the stage says it already.
  ANDROID_9_REQUIRED: '',
  BOOTSTRAP_REQUIRED: '',
  FOREGROUND_REQUIRED: 'Оставьте Rivu открытым, чтобы продолжить обновление.',
  BACKGROUND_CANCELLED: INTERRUPTED,
  INTERRUPTED,
  INSTALL_CANCELLED_OR_FAILED: NOT_INSTALLED,
  INSTALL_NOT_COMPLETED: NOT_INSTALLED,
  INSTALL_CONFIRMATION_MISSING: NOT_INSTALLED,
  CALL_OR_RECORDING_ACTIVE: CALL_FIRST,
  CALL_ACTIVE: CALL_FIRST,
  RECORDING_ACTIVE: CALL_FIRST,
  INSTALL_PERMISSION_SETTINGS: 'Не удалось открыть разрешение установки. Попробуйте снова.',
  UPDATER_UNAVAILABLE: UNAVAILABLE,
  INVALID_NATIVE_STATE: UNAVAILABLE,
};

/** What to say of a failure, in the language of the interface; nothing where another text says it. */
export function friendlyError(code: string): string {
  // No code means no failure. Without this line the empty code would count as unlisted and show
  // the general text.
  if (code === '') return '';
  // `Object.hasOwn` tells a code listed with an empty text from an unlisted one, and keeps names
  // that every object inherits, such as `toString`, from passing for codes.
  const text = Object.hasOwn(errors, code)
    ? errors[code]
    : 'Не удалось безопасно подготовить обновление. Проверьте подключение и попробуйте снова.';
  return text ? t(text) : '';
}

/**
 * The type demands a text for each stage, so a new stage doesn't compile until it has one.
 */
const stages: { readonly [stage in SigningUpdateSnapshot['installed']['stage']]: string } = {
  final: 'Обновление защиты завершено.',
  transition: 'Первый этап завершён. Установите заключительное обновление защиты.',
  legacy:
    'Сначала установите подготовительное обновление Rivu с официального сайта, затем снова откройте этот раздел. Не удаляйте приложение.',
  unsupported: 'Для этого обновления нужен Android 9 или новее.',
  unknown: UNCONFIRMED,
};

/**
 * Partial, unlike the stages: a phase without an entry adds no line to the card, since `phaseText`
 * then gives the empty text.
 */
const phases: { readonly [phase in SigningUpdateSnapshot['phase']]?: string } = {
  checking: 'Проверяем наличие обновления…',
  downloading: 'Загружаем и проверяем обновление…',
  'permission-required': 'Разрешите Rivu устанавливать обновления, затем вернитесь сюда.',
  'awaiting-confirmation': 'Подтвердите обновление в окне Android. Если окно закрыто, повторите установку.',
  installing: 'Android устанавливает обновление. После установки снова откройте Rivu.',
  ready: 'Обновление проверено и готово к установке.',
  available: 'Заключительное обновление готово к загрузке.',
};

export function stageText(snapshot: SigningUpdateSnapshot | undefined): string {
  // Until the first snapshot comes, it says that the installed version is being checked.
  return t(snapshot ? stages[snapshot.installed.stage] : 'Проверяем установленную версию…');
}

export function phaseText(snapshot: SigningUpdateSnapshot | undefined): string {
  const text = snapshot && phases[snapshot.phase];
  return text ? t(text) : '';
}
