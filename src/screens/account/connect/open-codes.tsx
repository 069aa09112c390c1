/*
 * Sorts the account's contact codes into cards by state and direction, and offers the actions that
 * fit each. The items come from useAccountConnect through the connect prop, and the buttons call
 * back into it with an item's id. Nothing is stored here, so a card changes or goes when that list
 * changes. The account card and the two text helpers stand apart from the list and need only what
 * they are given.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { ContactCodeItem } from '@/account/invitations/contact-code';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { contactEntryStyles as entry } from '../look/entry-look';
import { InvitationButton } from '../look/invitation-button';
import type { AccountConnect } from './use-account-connect';

/** Codes on their way: own ones that nobody has entered, promised ones, and people who wait for a decision. */
export function OpenCodes({ connect }: { connect: AccountConnect }) {
  const { items, issued, isBusy } = connect;
  // Only "ready" and "claimed" lead to a card. An item in another state, such as "accepted", is in
  // neither list and isn't shown.
  const ready = items.filter(({ state }) => state === 'ready');
  // The code held in issued is left out of the list. With own ready codes a and b and issued.id a,
  // only b gets a card; when issued is undefined, both do.
  const own = ready.filter(({ outgoing, id }) => outgoing && id !== issued?.id);
  // Codes that somebody else is to send. Their card only names the person, so an item without a
  // peer is skipped.
  const promised = ready.filter(({ outgoing }) => !outgoing);
  // Holds both directions. For an outgoing code, the other person has entered it and this side
  // decides; for an incoming one, this side has entered it and can only wait, so no buttons are
  // drawn. Turning somebody down uses endCode, the same action that cancels an unused code: both
  // send a refusal for the id.
  const claimed = items.filter(({ state }) => state === 'claimed');
  return (
    <>
      {own.map(item => (
        <Card key={item.id}>
          <SectionText matchIos style={g.label}>
            {waitingLine(item)}
          </SectionText>
          <SectionText matchIos style={entry.small}>
            {validityLine(item)}
          </SectionText>
          <InvitationButton warm secondary disabled={isBusy} onPress={() => connect.showCode(item.id)}>
            {t('Показать код')}
          </InvitationButton>
          <InvitationButton warm secondary disabled={isBusy} onPress={() => connect.endCode(item.id)}>
            {t('Отменить код')}
          </InvitationButton>
        </Card>
      ))}
      {promised.map(
        ({ id, peer }) =>
          peer && (
            <Card key={id}>
              <SectionText matchIos style={g.label}>
                {t('Ожидаем код от {0}.', [peer.name])}
              </SectionText>
            </Card>
          ),
      )}
      {claimed.map(
        ({ id, peer, outgoing }) =>
          peer && (
            <Card key={id}>
              <SectionText matchIos accessibilityRole="header" style={g.heading}>
                {peer.name}
              </SectionText>
              <SectionText matchIos style={entry.small}>
                {t('Аккаунт: {0}', [peer.login ?? ''])}
              </SectionText>
              <SectionText matchIos style={g.label}>
                {outgoing ? t('Этот человек ввёл ваш код. Вы его ждали?') : t('Ждём подтверждения близкого.')}
              </SectionText>
              {outgoing && (
                <>
                  <InvitationButton warm disabled={isBusy} onPress={() => connect.acceptPeer(id)}>
                    {t('Да, добавить близкого')}
                  </InvitationButton>
                  <InvitationButton warm secondary disabled={isBusy} onPress={() => connect.endCode(id)}>
                    {t('Я не знаю этого человека')}
                  </InvitationButton>
                </>
              )}
            </Card>
          ),
      )}
    </>
  );
}

/** For a profile without an account: codes belong to accounts. */
export function AccountRequired({ onPress }: { onPress: () => void }) {
  return (
    <Card>
      <SectionText matchIos style={g.label}>
        {t('Для приглашения создайте аккаунт или войдите в существующий.')}
      </SectionText>
      <InvitationButton warm onPress={onPress}>
        {t('Войти или создать аккаунт')}
      </InvitationButton>
    </Card>
  );
}

/**
 * A waiting person is named when the item carries one. That is separate from peer, which the cards
 * for promised and claimed codes use.
 */
export function waitingLine({ waitingPeer }: ContactCodeItem): string {
  return waitingPeer
    ? t('{0} принял(а) приглашение и ожидает код.', [waitingPeer.name])
    : t('Ожидаем ввода кода приглашения.');
}

/**
 * Created once for the module and shared by all validity lines.
 */
const endText = dateWriter({ day: 'numeric', month: 'long', hour: '2-digit', minute: '2-digit' });

/**
 * Without an end time the line is empty. The comparison is with undefined, so a time of 0 would
 * still be written out as a date.
 */
export function validityLine({ expires }: ContactCodeItem): string {
  if (expires === undefined) return '';
  return t('Действует до {0}. Для одного аккаунта.', [endText(expires)]);
}

function Card({ children }: { children?: ReactNode }) {
  return <View style={[g.card, styles.card]}>{children}</View>;
}

const styles = StyleSheet.create({ card: { padding: uiSize(14) } });
