/*
 * Shows one page of the personal-link flow at a time, chosen by the step that useLinkInvitation
 * reports. The hook owns the state and the actions; the page components here keep no state of
 * their own and receive the hook's whole result as props. A press calls one of those actions, and
 * once the hook reports another step, the next render picks another page. The error line sits
 * above the pages, so a failure shows in the same place whichever step it happened in.
 */
import type { ComponentProps, ReactNode } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ConnectScreenProps } from '@/screens/shell/screen-properties';
import { Page, Step } from '@/ui/kit/pages/page';
import { g, modes } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { contactEntryStyles as entry, useContactEntryTheme } from '../look/entry-look';
import { InvitationButton } from '../look/invitation-button';
import { NoticeLine } from '../look/notices';
import { WarmContactEntry } from '../look/warm-entry';
import { ConnectHead } from './connect-head';
import { type LinkStep, useLinkInvitation } from './use-link-invitation';

/**
 * Derived from the hook, so a field that is renamed or dropped there fails to compile in the pages
 * that use it. The field called invitation inside it is something narrower: the details of the
 * opened link, which may be absent.
 */
type Invitation = ReturnType<typeof useLinkInvitation>;

/** Where somebody follows a personal link, or sends one. */
export function ConnectScreen(props: ConnectScreenProps) {
  // The hook is called once here and its result handed down. A second call inside a page would
  // start a separate state that this component's step doesn't follow.
  const { settings, onBack } = props;
  useContactEntryTheme();
  const invitation = useLinkInvitation(props);
  // The mapped type asks for an entry for each LinkStep, so a new step doesn't compile until it
  // has a page. The entries are functions, so only the page of the current step is built: for
  // "share" that is SharePage, and the other entries aren't called.
  const pages: { readonly [step in LinkStep]: () => ReactNode } = {
    loading: () => (
      <>
        <ActivityIndicator color={colors.blue} />
        <Body>{t('Открываем ваше приглашение…')}</Body>
      </>
    ),
    retry: () => <RetryPage {...invitation} />,
    missing: () => <MissingPage {...invitation} />,
    // The person's own name isn't part of the hook's result, so it is added from the settings.
    welcome: () => <WelcomePage {...invitation} ownName={settings.displayName} />,
    share: () => <SharePage {...invitation} />,
    joined: () => <JoinedPage {...invitation} />,
  };
  return (
    <Page screen={`connect:${invitation.step}`}>
      <WarmContactEntry>
        <ConnectHead onHome={onBack} onBack={onBack} />
        <NoticeLine notice={invitation.error} />
        {pages[invitation.step]()}
      </WarmContactEntry>
    </Page>
  );
}

/**
 * Opening again waits for isBusy, but the way to another link doesn't: somebody can turn to
 * enterLink while an attempt is still running.
 */
function RetryPage({ isBusy, open, enterLink }: Invitation) {
  return (
    <>
      <Title>{t('Приглашение пока не готово')}</Title>
      <Body>{t('Попробуйте ещё раз. Ваш профиль и контакты сохранены.')}</Body>
      <InvitationButton warm disabled={isBusy} onPress={() => void open()}>
        {t('Попробовать снова')}
      </InvitationButton>
      <InvitationButton warm secondary onPress={enterLink}>
        {t('Другая ссылка подключения')}
      </InvitationButton>
    </>
  );
}

/**
 * The text field is controlled by the hook: each edit goes to setLink, and readLink takes no
 * argument because the text is already there. Only the button's check trims, so a link of three
 * spaces keeps the button disabled while the field still shows what was typed.
 */
function MissingPage({ link, setLink, isBusy, readLink }: Invitation) {
  return (
    <>
      <Title>{t('Ваше приглашение')}</Title>
      <Body>{t('Вставьте ссылку, которую прислал близкий.')}</Body>
      <LinkField
        accessibilityLabel={t('Личная ссылка')}
        placeholder={t('Ссылка из сообщения')}
        value={link}
        onChangeText={setLink}
      />
      <InvitationButton warm disabled={isBusy || !link.trim()} onPress={() => void readLink()}>
        {t('Открыть приглашение')}
      </InvitationButton>
    </>
  );
}

/**
 * Serves two kinds of link. With an invitation, the title names the sender and the button says
 * that one joins; without one, the link is the person's own and connects this phone. Both go
 * through the same connect action. The warning about another server depends on otherServer alone,
 * so it can appear in either case, and it stands before the button so that it is read first.
 */
function WelcomePage({ invitation, otherServer, isBusy, connect, ownName }: Invitation & { ownName: string }) {
  const title = invitation ? t('{0} приглашает вас', [invitation.name]) : t('Подключим ваш телефон');
  const label = invitation ? t('Присоединиться') : t('Подключить этот телефон');
  return (
    <>
      <Step number={1} total={2} title={title}>
        {invitation
          ? t('Если ссылку прислал этот человек, нажмите «Присоединиться». Вы сразу появитесь друг у друга.')
          : t('Это ваша личная ссылка. Ничего копировать или вводить не нужно.')}
      </Step>
      <Notice>
        <SectionText style={g.label}>{ownName}</SectionText>
        <Body>{modes[0]?.title}</Body>
        <Body>{t('Голос и сообщения пойдут через ваш сервер.')}</Body>
      </Notice>
      {otherServer !== undefined && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {t('Ваш профиль перейдёт на другой сервер: {0}. Продолжайте, только если вы ему доверяете.', [otherServer])}
        </SectionText>
      )}
      <InvitationButton warm disabled={isBusy} onPress={() => void connect()}>
        {isBusy ? t('Подключаем…') : label}
      </InvitationButton>
    </>
  );
}

/**
 * Sending and copying are tasks and wait for isBusy, while toggleLink only changes what is visible
 * and stays available. An empty pollError means that there is nothing to report; otherwise its
 * text is translated on its own and the sentence about the next automatic check is added after it.
 * isCopied changes two places together, the copy button and the heading of the notice. The shown
 * link is read-only and selects itself on focus, so it can also be copied by hand.
 */
function SharePage({ shared, isCopied, isLinkShown, toggleLink, pollError, isBusy, send, copy }: Invitation) {
  return (
    <>
      <Step number={2} total={2} title={t('Пригласите близкого')}>
        {t('Отправьте эту ссылку одному человеку. Ему останется открыть её, указать имя и присоединиться.')}
      </Step>
      <InvitationButton warm disabled={isBusy} onPress={() => void send()}>
        {t('Отправить приглашение')}
      </InvitationButton>
      <InvitationButton warm secondary disabled={isBusy} onPress={() => void copy()}>
        {isCopied ? t('Ссылка скопирована ✓') : t('Скопировать ссылку')}
      </InvitationButton>
      <Notice>
        <SectionText style={g.label}>
          {isCopied
            ? t('Вставьте ссылку в сообщение близкому и вернитесь сюда.')
            : t('Ждём, когда близкий присоединится')}
        </SectionText>
        <Body>{t('Его имя появится здесь автоматически. Ответную ссылку отправлять не нужно.')}</Body>
      </Notice>
      {pollError !== '' && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {`${t(pollError)} ${t('Проверим ещё раз автоматически. При необходимости вернитесь назад и создайте новое приглашение.')}`}
        </SectionText>
      )}
      <SectionText style={entry.small}>
        {t('Ссылка действует 7 дней и подключает одного человека. Для следующего создадим новую.')}
      </SectionText>
      <InvitationButton warm secondary onPress={toggleLink}>
        {isLinkShown ? t('Скрыть ссылку') : t('Показать ссылку')}
      </InvitationButton>
      {isLinkShown && (
        <LinkField accessibilityLabel={t('Ссылка для близкого')} value={shared?.code} readOnly selectTextOnFocus />
      )}
    </>
  );
}

/**
 * Nobody is added by joining alone: the name is shown first, and accept or refuse settles it. If
 * peer is absent, the title is filled with an empty name instead of failing.
 */
function JoinedPage({ peer, isBusy, accept, refuse }: Invitation) {
  return (
    <>
      <Title>{t('{0} присоединился', [peer?.name ?? ''])}</Title>
      <Body>{t('Это тот человек, которому вы отправили ссылку? Добавьте его, чтобы позвонить или написать.')}</Body>
      <InvitationButton warm disabled={isBusy} onPress={() => void accept()}>
        {t('Добавить и открыть разговор')}
      </InvitationButton>
      <InvitationButton warm secondary disabled={isBusy} onPress={() => void refuse()}>
        {t('Я не знаю этого человека')}
      </InvitationButton>
    </>
  );
}

/**
 * Takes a plain string only, so a caller passes text that is already translated.
 */
function Title({ children }: { children: string }) {
  return (
    <SectionText accessibilityRole="header" style={entry.title}>
      {children}
    </SectionText>
  );
}

/**
 * The children are optional because WelcomePage passes modes[0]?.title, which is undefined for an
 * empty list.
 */
function Body({ children }: { children?: ReactNode }) {
  return <SectionText style={looks.body}>{children}</SectionText>;
}

function Notice({ children }: { children: ReactNode }) {
  return <View style={[g.notice, looks.notice]}>{children}</View>;
}

/**
 * The caller's props are spread first, so the settings after them win: a style or maxLength passed
 * in has no effect. Capitalising and correcting are off because either would alter a link while it
 * is typed.
 */
function LinkField(props: ComponentProps<typeof SectionTextInput>) {
  return (
    <SectionTextInput
      {...props}
      placeholderTextColor={colors.muted}
      multiline
      maxLength={8000}
      autoCapitalize="none"
      autoCorrect={false}
      style={[entry.input, g.code, styles.link]}
    />
  );
}

/**
 * Styles that use theme colours go through themedStyles; the one without colours stays in a plain
 * StyleSheet below.
 */
const looks = themedStyles(() => ({
  body: { fontSize: uiSize(14), lineHeight: uiSize(21), color: colors.ink },
  notice: { borderWidth: 1, borderColor: colors.line, backgroundColor: colors.blueLight },
}));

/**
 * On Android, a multiline field would otherwise centre its text vertically; this starts it at the
 * top.
 */
const styles = StyleSheet.create({ link: { textAlignVertical: 'top' } });
