/*
 * Reads how notifications stand on the phone, puts that into words and offers buttons to change
 * it. A status gets on screen through `check`, which runs at mounting, when the app becomes active
 * and after the first button's change. `readStatus` gathers the answer, `announceMessages` carries
 * out the switch, and three text functions at the end word the same status. Both cards share one
 * `run` and its `isBusy`, but tell their failures in separate notices.
 */
import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { View } from 'react-native';
import { entryProtectionEnabled, watchEntryProtection } from '@/android/entry-protection';
import { syncAndroidBackground } from '@/android/reception/background-sync';
import {
  androidMessagesEnabled,
  nativeNotificationPolicyChanged,
  setAndroidMessagesEnabled,
} from '@/android/reception/notification-policy';
import { t } from '@/core/i18n/language';
import { androidRuntime, type NativeNotificationStatus } from '@/native/android-runtime';
import { appState } from '@/platform/app-state';
import { hasNotices } from '@/platform/notices';
import { hasAppSettings, openAppSettings } from '@/platform/open-link';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { FailureNotice } from '@/ui/kit/notices/failure-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

/**
 * Serves both a status that couldn't be read and a change that couldn't be carried out.
 */
const UNCHECKED = 'Не удалось проверить настройки уведомлений. Повторите попытку.';
/**
 * A text to show and also a key: `open` searches the failure's message for exactly these words, so
 * rewording them here alone would end the match.
 */
const FROM_ELSEWHERE = 'Откройте приложение, чтобы настроить уведомления.';

/**
 * `isReady` isn't part of the native answer; `readStatus` works it out.
 */
type Status = NativeNotificationStatus & { isReady: boolean };

/** Brings the phone's service in line first, so that what it says is of now. */
async function readStatus(): Promise<Status> {
  // When this fails, the status isn't asked for at all, and `check` treats both failures alike.
  await syncAndroidBackground();
  const status = await androidRuntime().notificationStatus();
  // All three must hold. With the permission given and messages enabled but the service not
  // running, the result is false, and the page offers to turn notifications on. A field that is
  // missing counts as false.
  return { ...status, isReady: !!status.permission && !!status.running && androidMessagesEnabled() };
}

/**
 * The steps run one after another, and a failure stops the rest: if the request for permission
 * fails, the setting isn't written. Turning off asks for nothing. A refusal isn't looked at here;
 * `change` finds it by reading the status again.
 */
async function announceMessages(isOn: boolean): Promise<void> {
  if (isOn) await androidRuntime().requestNotifications();
  await setAndroidMessagesEnabled(isOn);
  await syncAndroidBackground();
  nativeNotificationPolicyChanged();
}

/** Whether messages and calls are heard of while the app isn't in front, and what can be done about it. */
export function PushSettings() {
  // Affects nothing but the small text about what a notification reveals.
  const isProtected = useSyncExternalStore(watchEntryProtection, entryProtectionEnabled);
  const [status, setStatus] = useState<Status>();
  const [notice, say] = useNotice();
  const [callNotice, sayOfCalls] = useNotice();
  const { isBusy, run } = useTask();
  // The number of the newest check. It is a ref because raising it needs no render.
  const checks = useRef(0);
  const check = useCallback(async () => {
    // Checks can overlap. If a tap starts check 2 and the return to the app starts check 3, the
    // answer to 2 is dropped even when it arrives last, and its caller gets nothing.
    const own = ++checks.current;
    const next = await readStatus().catch(() => undefined);
    if (own !== checks.current) return;
    // After a failure the former status stays on screen. Before the first success it is undefined,
    // and the call texts say that the settings are still being looked up.
    if (next) setStatus(next);
    else say(UNCHECKED);
    return next;
  }, [say]);
  useEffect(() => {
    void check();
    // Back from the system's settings.
    const unwatch = appState.watch(state => void (state === 'active' && check()));
    return () => {
      // Makes a check still under way outdated, so that it neither sets the status nor says
      // anything once the page is gone.
      checks.current++;
      unwatch();
    };
  }, [check]);

  const change = () =>
    void run(async () => {
      // Goes by the whole of `isReady`, not by the stored setting. If messages are enabled but the
      // service has stopped, a tap turns them on again. A status not read yet also counts as a
      // wish to turn on.
      const wanted = !status?.isReady;
      // Replaces whatever went wrong in any of the steps by one text meant for people.
      await announceMessages(wanted).catch(() => {
        throw new Error(UNCHECKED);
      });
      // Reads the outcome back, so the button and texts follow what the phone now reports and not
      // what was wished for.
      const next = await check();
      // Whoever has refused once too often isn't asked any more.
      if (wanted && next?.permission === false) {
        throw new Error('Уведомления запрещены. Разрешите их для Rivu в настройках устройства.');
      }
    }, say);
  // One way for both pages, as their names are also the names of the runtime's methods. Where the
  // method is missing, the app's general settings open instead.
  const open = (page: 'openFullScreenSettings' | 'openCallNotificationSettings') =>
    void run(
      async () => androidRuntime()[page]?.() ?? openAppSettings(),
      sayOfCalls,
      failure => {
        // That message tells people what to do, so it is passed on; any other failure gets the
        // general advice to open the settings by hand.
        const isElsewhere = failure instanceof Error && failure.message.includes(FROM_ELSEWHERE);
        return isElsewhere
          ? FROM_ELSEWHERE
          : 'Не удалось открыть настройки уведомлений. Откройте настройки Rivu на телефоне.';
      },
    );
  // True when the permission is there but calls were switched off separately. An unknown
  // `callsVisible` doesn't count. It makes the button for call notifications the prominent one.
  const areCallsHidden = !!status?.permission && status.callsVisible === false;
  return (
    <>
      <View style={g.card}>
        <SectionText accessibilityRole="header" style={g.heading}>
          {t('Уведомления сообщений')}
        </SectionText>
        <SectionText style={g.body}>
          {t(
            !hasNotices
              ? 'Здесь Rivu не показывает уведомлений. О новых сообщениях и звонках вы узнаете, когда откроете приложение.'
              : status?.isReady
                ? 'Уведомления сообщений включены.'
                : 'Разрешите уведомления, чтобы узнавать о сообщениях при заблокированном экране.',
          )}
        </SectionText>
        {hasNotices && (
          <>
            <Button compact disabled={isBusy} onPress={change}>
              {t(isBusy ? 'Подождите…' : status?.isReady ? 'Отключить уведомления' : 'Разрешить уведомления')}
            </Button>
            <FailureNotice notice={notice} />
            <SectionText style={g.small}>
              {t(
                isProtected
                  ? 'Текст сообщений не показывается в уведомлении. Звук зависит от громкости и режима «Не беспокоить» устройства.'
                  : 'В уведомлении видно начало сообщения. Защита входа скрывает его. Звук зависит от громкости и режима «Не беспокоить» устройства.',
              )}
            </SectionText>
          </>
        )}
      </View>
      {hasAppSettings && (
        <View style={g.card}>
          <SectionText accessibilityRole="header" style={g.heading}>
            {t('Входящие звонки')}
          </SectionText>
          <SectionText style={g.body}>{t(callText(status))}</SectionText>
          <SectionText style={g.body}>{t(fullScreenText(status))}</SectionText>
          <Button
            compact
            secondary={status?.fullScreen === true}
            disabled={isBusy}
            onPress={() => open('openFullScreenSettings')}
          >
            {t('Настроить экран входящего звонка')}
          </Button>
          <SectionText style={g.small}>
            {t(
              'На открывшемся экране можно разрешить Rivu показывать полноэкранные входящие звонки. Разрешением управляет Android; после изменения вернитесь в приложение.',
            )}
          </SectionText>
          <Button
            compact
            secondary={!areCallsHidden}
            disabled={isBusy || !status}
            onPress={() => open('openCallNotificationSettings')}
          >
            {t('Настройки уведомлений звонков')}
          </Button>
          <FailureNotice notice={callNotice} />
          <SectionText style={g.body}>{t(backgroundText(status))}</SectionText>
          <SectionText style={g.small}>
            {t(
              'Откройте настройки Rivu → Батарея. Выберите «Без ограничений» или включите «Разрешить фоновую активность», если такой пункт есть. Названия настроек зависят от устройства. Настройка применяется только к Rivu.',
            )}
          </SectionText>
          <SectionText style={g.small}>
            {t(
              'Оставьте Rivu запущенным. Служба связи принимает звонки при блокировке экрана. После принудительного закрытия приложения откройте его снова.',
            )}
          </SectionText>
        </View>
      )}
    </>
  );
}

/**
 * Names the first obstacle, so the order matters. With the permission given and both
 * `callsVisible` and `fullScreen` false, the text speaks of the pop-up notifications; full screen
 * is mentioned here once those are visible. The state of the service comes last.
 */
function callText(status: Status | undefined): string {
  if (!status) return 'Проверяем настройки звонков…';
  if (!status.permission) return 'Разрешите уведомления для входящих звонков.';
  if (status.callsVisible === false) return 'Всплывающие уведомления звонков отключены в настройках Android.';
  if (status.fullScreen === false) {
    return 'Для полноэкранного входящего звонка разрешите полноэкранные уведомления Rivu.';
  }
  return status.running ? 'Показ входящих звонков разрешён.' : 'Служба входящих звонков пока не запущена.';
}

/**
 * Speaks of full screen alone, whatever else stands in the way, so it can say "allowed" while
 * `callText` above it names another obstacle.
 */
function fullScreenText(status: Status | undefined): string {
  if (!status) return 'Проверяем разрешение полноэкранных уведомлений звонков…';
  return status.fullScreen
    ? 'Полноэкранные уведомления звонков разрешены в Android.'
    : 'Полноэкранные уведомления звонков отключены в Android.';
}

/**
 * A restriction outranks an exemption from battery optimisation when both are reported. With no
 * status yet, or neither field set, the general advice is shown.
 */
function backgroundText(status: Status | undefined): string {
  if (status?.backgroundRestricted) return 'Android ограничивает работу Rivu в фоне.';
  if (status?.batteryUnrestricted) return 'Для Rivu отключена оптимизация батареи.';
  return 'Чтобы уменьшить задержки звонков при блокировке, разрешите Rivu работать без ограничений в фоне.';
}
