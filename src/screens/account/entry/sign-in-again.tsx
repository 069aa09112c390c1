/*
 * Lets people enter their password again without leaving the screen they are on. `SignInAgain`
 * takes a reason from the hub's server state or the backup status, and `SignInOffer` adds the
 * login and publishes both as an offer that is drawn elsewhere, for instance by `SignInNotice`.
 * Accepting it comes back through `accept` and sets `isAsking`, which opens `PasswordWindow`.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { signIn } from '@/account/session/sign-in';
import { isCopyOutdated, watchBackupStatus } from '@/account/vault/background-upload';
import { t } from '@/core/i18n/language';
import { sessionChanged } from '@/net/api/access/session';
import { useHub } from '@/screens/shell/messenger-context';
import { offerSignIn, useSignInOffer } from '@/screens/shell/sign-in-offer';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { goUnlessAsked } from '@/ui/kit/windows/ask-to-discard';
import { QuestionWindow } from '@/ui/kit/windows/question-window';
import { SecretField } from '../look/secret-field';
import { useAccountRecord } from './use-account-record';

/**
 * Both reasons stay untranslated here and pass through `t` when they are drawn. Translated at this
 * place, they would keep the language of the moment the module was loaded.
 */
const UNKNOWN = 'Сервер больше не узнаёт это устройство. Возможно, пароль изменили на другом.';
const OUTDATED = 'Контакты изменились и на другом устройстве. Войдите ещё раз, и списки объединятся.';

/** Offers a new sign-in when only that helps, and asks for the password over whatever is open. Nothing has to be signed out. */
export function SignInAgain() {
  const isUnknown = useHub(hub => hub?.server === 'unauthorized');
  const isOutdated = useSyncExternalStore(watchBackupStatus, isCopyOutdated);
  // When both hold, the unknown device is the one that is told.
  const reason = isUnknown ? UNKNOWN : isOutdated ? OUTDATED : undefined;
  // Held above `SignInOffer`, and part of the condition below, so that an open password window
  // outlives its reason: the server state may change while somebody is still typing.
  const [isAsking, setAsking] = useState(false);
  // Nearly nobody has to: the account isn't read for the others.
  return (reason || isAsking) && <SignInOffer reason={reason} isAsking={isAsking} onAsk={setAsking} />;
}

type SignInOfferProps = { reason: string | undefined; isAsking: boolean; onAsk: (isAsking: boolean) => void };

function SignInOffer({ reason, isAsking, onAsk }: SignInOfferProps) {
  // The mode never changes here, so the account is read once at the start and then again whenever
  // a change to it is reported.
  const account = useAccountRecord(undefined, false);
  // An account still unread and one that is missing both give no login, and without a login there
  // is neither an offer nor a window.
  const login = account === 'unread' ? undefined : account?.login;
  useEffect(() => {
    // With the sign-in all screens begin anew.
    const accept = () => goUnlessAsked(() => onAsk(true));
    offerSignIn(login && reason ? { reason, accept } : undefined);
    // Runs before each new offer as well as at the end, so none stays behind with an old reason or
    // login.
    return () => offerSignIn(undefined);
  }, [login, reason, onAsk]);
  return isAsking && login && <PasswordWindow login={login} reason={reason} onClose={() => onAsk(false)} />;
}

type PasswordWindowProps = { login: string; reason: string | undefined; onClose: () => void };

function PasswordWindow({ login, reason, onClose }: PasswordWindowProps) {
  const [password, setPassword] = useState('');
  const [notice, say] = useNotice();
  const { isBusy, run } = useTask();
  const isOnCall = useHub(hub => hub?.calls.active !== undefined);
  const enter = () => {
    // The button is disabled in both cases, but submitting from the keyboard calls `enter`
    // directly.
    if (password === '' || isOnCall) return;
    void run(async () => {
      // If this throws, the two lines below are skipped: the session isn't reported as changed,
      // and the window stays open with the typed password.
      await signIn(login, password);
      sessionChanged();
      onClose();
    }, say);
  };
  return (
    <QuestionWindow
      title={t('Вход в аккаунт')}
      name={login}
      {...(reason && { detail: t(reason) })}
      notice={notice}
      isBusy={isBusy}
      onClose={onClose}
    >
      <SecretField
        label={t('Пароль')}
        placeholder={t('Пароль')}
        value={password}
        onChange={setPassword}
        disabled={isBusy}
        autoComplete="current-password"
        maxLength={128}
        onSubmitEditing={enter}
      />
      <Button disabled={isBusy || isOnCall || password === ''} onPress={enter}>
        {t(isBusy ? 'Подождите…' : 'Войти')}
      </Button>
      {isOnCall && <SectionText style={g.small}>{t('Сначала завершите разговор.')}</SectionText>}
    </QuestionWindow>
  );
}

/** The offer, for the home screen. */
export function SignInNotice() {
  const offer = useSignInOffer();
  if (!offer) return null;
  return (
    <View style={[g.card, styles.notice]}>
      <SectionText accessibilityLiveRegion="polite" style={g.small}>
        {t(offer.reason)}
      </SectionText>
      <Button compact onPress={offer.accept}>
        {t('Войти ещё раз')}
      </Button>
    </View>
  );
}

const styles = StyleSheet.create({ notice: { padding: uiSize(12), gap: uiSize(8) } });
