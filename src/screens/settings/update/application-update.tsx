/*
 * Shows the state of the release check as one row, which can be pressed when a newer release is
 * known and then opens its download page. The controller does the checking and outlives the
 * component; the component tells it when somebody is looking and redraws as its state changes.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { t } from '@/core/i18n/language';
import { androidRuntime } from '@/native/android-runtime';
import { buildInfo } from '@/net/api/client/build-info';
import { appState } from '@/platform/app-state';
import { openLink } from '@/platform/open-link';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { Row, RowGroup } from '../hub/settings-row';
import { nativeReleaseLabel } from './application-version';
import { NativeReleaseUpdateController } from './release-check';
import { androidReleasePage, loadNativeRelease } from './release-feed';

/** One for the process: what it found holds when the settings are opened again. */
let controller: NativeReleaseUpdateController | undefined;

/** Says whether there is a newer app, and leads to it. */
export function NativeApplicationUpdate() {
  // Made at the first render and kept by the later ones, along with its last answer.
  controller ??= new NativeReleaseUpdateController(buildInfo, loadNativeRelease);
  // Both stay the same functions from render to render, so React doesn't subscribe anew each time.
  const { subscribe, snapshot } = controller;
  const state = useSyncExternalStore(subscribe, snapshot);
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    // Somebody is looking when this is mounted and the app is in front; either one ending stops
    // the check.
    const follow = () => controller?.setVisible(appState.current === 'active');
    follow();
    const unwatch = appState.watch(follow);
    return () => {
      unwatch();
      // Aborts a check under way, while an answer already received stays in the controller for the
      // next visit.
      controller?.setVisible(false);
    };
  }, []);

  const isAvailable = state.phase === 'available';
  const open = () => {
    setFailed(false);
    openLink(androidReleasePage(androidRuntime().supportedAbis)).catch(() => setFailed(true));
  };
  // A page that failed to open comes before everything else, since the state is still `available`
  // then. The next press clears it.
  const status = () => {
    if (hasFailed) return t('Не удалось открыть страницу обновления');
    if (state.phase === 'error') return t('Не удалось проверить обновление');
    if (isAvailable) return `${t('Доступна новая версия')} · ${nativeReleaseLabel(state.release)}`;
    if (state.phase === 'current') return `${t('Установлена последняя версия')} · ${nativeReleaseLabel(buildInfo)}`;
    return t('Проверяем наличие новой версии…');
  };
  return (
    <>
      <RowGroup>
        <Row title={t('Обновить Rivu')} detail={status()} icon="arrowDown" isDisabled={!isAvailable} onPress={open} />
      </RowGroup>
      {state.phase === 'error' && (
        <Button compact secondary onPress={() => void controller?.check(true)}>
          {t('Проверить снова')}
        </Button>
      )}
      {isAvailable && (
        <SectionText style={[g.small, { textAlign: 'center' }]}>
          {t('Обновляйте поверх приложения, чтобы сохранить аккаунт и переписку.')}
        </SectionText>
      )}
    </>
  );
}
