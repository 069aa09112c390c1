import { createListeners } from '@/basics/listeners';
import { isOutage } from '@/basics/outage';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import { statusOf } from '@/net/api/client/request-errors';
import { appState } from '@/platform/app-state';
import { hearOtherDevices, syncAccount } from './vault-sync';

const SETTLE_MS = 350;
const CHECK_MS = 15_000;

const listeners = createListeners();
const SAVED = 'Контакты сохранены в аккаунте';
const NOT_SAVED = 'Копия пока не обновилась. ';

/** Still to be translated: the language may change while it stands. */
let status: readonly string[] = [];
let isOutdated = false;

/** How the last upload of the profile ended, as a text for the user; empty before the first. */
export function backupStatus(): string {
  return status.map(text => t(text)).join('');
}

/** Whether another device has changed the copy, too, and the server hasn't sent that along: only a new sign-in joins the two. */
export function isCopyOutdated(): boolean {
  return isOutdated;
}

export function watchBackupStatus(listener: () => void): () => void {
  return listeners.add(listener);
}

/** Keeps the account's copy of the profile current until the function that it gives back is called. */
export function startBackgroundUpload(sync = syncAccount, hearOthers = hearOtherDevices): () => void {
  const life = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isRunning = false;
  let isDueAgain = false;
  /** Whoever opens the app may have changed something on another device before. */
  let hasReturned = true;

  const schedule = () => {
    clearTimeout(timer);
    timer = setTimeout(() => void run(), SETTLE_MS);
  };
  const run = async () => {
    if (isRunning) {
      isDueAgain = true;
      return;
    }
    isRunning = true;
    if (hasReturned) {
      hasReturned = false;
      await hearOthers(life.signal).catch(failure => {
        hasReturned ||= isOutage(failure);
      });
    }
    let failed: unknown;
    const outcome = await sync(life.signal).then(
      updated => (updated ? [SAVED] : undefined),
      failure => {
        failed = failure;
        return [NOT_SAVED, failureText(failure, '')];
      },
    );
    isRunning = false;
    if (life.signal.aborted) return;
    setStatus(outcome ?? status, statusOf(failed) === 409);
    if (isDueAgain) schedule();
    isDueAgain = false;
  };

  schedule();
  const interval = setInterval(() => isOutdated || schedule(), CHECK_MS);
  const endChanges = watchAccountChanges(schedule);
  const endAppState = appState.watch(state => {
    if (state !== 'active') return;
    hasReturned = true;
    schedule();
  });
  return () => {
    life.abort();
    clearTimeout(timer);
    clearInterval(interval);
    endChanges();
    endAppState();
  };
}

function setStatus(texts: readonly string[], isNowOutdated: boolean): void {
  if (texts.join() === status.join() && isNowOutdated === isOutdated) return;
  status = texts;
  isOutdated = isNowOutdated;
  listeners.notify();
}
