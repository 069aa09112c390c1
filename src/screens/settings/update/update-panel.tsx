/*
 * Draws the card on which the user follows the signing update and takes its next step. What it
 * shows comes from the state that the provider shares through the context, put into words by
 * `update-texts`; the panel keeps no state of its own. Taps go to the shared controller, and what
 * they change comes back as a new state that draws the card again. The buttons depend on the
 * installed stage: the steps during `transition`, the website for `legacy`, and another try while
 * there is no snapshot.
 */
import { useEffect } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { type SigningUpdateAction, signingUpdateActionAllowed } from '@/android/update/updater-state';
import { t } from '@/core/i18n/language';
import { RIVU_INSTALL_ORIGIN } from '@/net/deployment';
import { openLink } from '@/platform/open-link';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { useSigningUpdate } from './update-provider';
import { CALL_FIRST, friendlyError, phaseText, stageText } from './update-texts';

/** How the update of the app's signing key stands, and its next step. */
export function AndroidSigningUpdatePanel() {
  const update = useSigningUpdate();
  const controller = update?.controller;
  // Tells the controller that the panel is on screen and asks for a fresh state; leaving takes the
  // visibility back. It stands above the early return because hooks have to run in the same order
  // on every draw, so it checks for a missing controller itself.
  useEffect(() => {
    if (!controller) return;
    controller.setVisible(true);
    void controller.refresh();
    return () => controller.setVisible(false);
  }, [controller]);
  if (!update) return null;

  const { snapshot, working, errorCode } = update.state;
  const { isBlocked } = update;
  const stage = snapshot?.installed.stage;
  const isWorking = working !== undefined || snapshot?.busy === true;
  const isIdle = !isWorking && !isBlocked;
  const phase = phaseText(snapshot);
  // The state's own code goes first. `friendlyError` gives an empty text for no code, but also for
  // codes such as `BOOTSTRAP_REQUIRED`; in both cases `||` moves on to the code in the snapshot.
  const error = friendlyError(errorCode) || friendlyError(snapshot?.errorCode ?? '');
  // The other stages, and a missing snapshot, find nothing here and get the general title below.
  const title = { final: 'Обновление завершено', transition: 'Этап 2 из 2' }[stage as string];
  const step = (action: SigningUpdateAction, text: string, secondary = false) => (
    <Button
      secondary={secondary}
      disabled={working !== undefined || !signingUpdateActionAllowed(snapshot, action, isBlocked)}
      onPress={() => void update.controller.act(action)}
    >
      {text}
    </Button>
  );
  // Progress is a fraction and is rounded down: 0.996 reads as 99%, so 100% waits for 1. It is
  // compared with `undefined`, so that 0 still shows as 0%.
  return (
    <>
      <View style={g.card}>
        <SectionText accessibilityRole="header" style={g.heading}>
          {t(title ?? 'Обновление защиты Rivu')}
        </SectionText>
        <SectionText accessibilityLiveRegion="polite" style={stage === 'final' ? g.good : g.body}>
          {stageText(snapshot)}
        </SectionText>
        {phase !== '' && <SectionText style={g.body}>{phase}</SectionText>}
        {isWorking && <ActivityIndicator accessibilityLabel={t('Подождите…')} color={colors.blue} />}
        {snapshot?.progress !== undefined && (
          <SectionText accessibilityLiveRegion="polite" style={g.body}>
            {`${Math.floor(snapshot.progress * 100)}%`}
          </SectionText>
        )}
        {isBlocked && stage === 'transition' && <SectionText style={g.body}>{t(CALL_FIRST)}</SectionText>}
        {stage === 'transition' && (
          <>
            {snapshot?.canPrepare && step('prepare', t('Загрузить обновление'))}
            {snapshot?.canOpenInstallPermission && step('openInstallPermission', t('Разрешить установку обновлений'))}
            {snapshot?.canInstall && step('install', t('Установить обновление'))}
            {step('check', t('Проверить обновление'), true)}
            <SectionText style={g.small}>
              {t(
                'Обновление устанавливается поверх Rivu. Не удаляйте приложение. Android запросит подтверждение установки.',
              )}
            </SectionText>
          </>
        )}
        {stage === 'legacy' && (
          <Button secondary disabled={!isIdle} onPress={() => void openLink(RIVU_INSTALL_ORIGIN).catch(() => {})}>
            {t('Открыть официальный сайт')}
          </Button>
        )}
        {!snapshot && (
          <Button secondary disabled={!isIdle} onPress={() => void update.controller.refresh()}>
            {t('Попробовать снова')}
          </Button>
        )}
      </View>
      {error !== '' && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {error}
        </SectionText>
      )}
    </>
  );
}
