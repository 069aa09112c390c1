/*
 * Takes a code from the keyboard or the clipboard, shows whose it is, and only then lets it be
 * claimed. The typed code lives in the connect hook and outlasts this page, while the preview is
 * local and goes when the page does. The steps run through the hook's run, which clears the old
 * notice and reports failures. A preview must belong to the code in the field, because claiming
 * sends the field's text and not something stored in the preview.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { codeList } from '@/account/invitations/code-list';
import { type CodePreview, readCodePreview, readContactCode } from '@/account/invitations/contact-code';
import { t } from '@/core/i18n/language';
import { clipboard } from '@/platform/clipboard';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { contactEntryStyles as entry } from '../look/entry-look';
import { InvitationButton } from '../look/invitation-button';
import { Art } from './code-pages';
import type { AccountConnect } from './use-account-connect';

/**
 * Applied to the field and again in edit, because pasted text reaches edit without passing the
 * field's maxLength.
 */
const LONGEST_CODE = 100;

/** For the code that somebody else has made: whose it is comes first, then the contact. */
export function ReceivePage({ connect }: { connect: AccountConnect }) {
  const { input, isBusy, run } = connect;
  const [preview, setPreview] = useState<CodePreview>();
  // The one way the code is changed here, by typing, pasting or after a claim. It drops the
  // preview each time, so a name shown for one code can't be confirmed with another.
  const edit = (code: string) => {
    connect.setInput(code.slice(0, LONGEST_CODE));
    setPreview(undefined);
  };
  const paste = () =>
    run(async () => {
      const text = (await clipboard.getText()).trim();
      // An empty or blank clipboard stops here, and a code already typed stays as it was.
      if (!text) throw new Error('Код не вставился. Скопируйте его ещё раз или введите сами.');
      edit(text);
    });
  const check = () =>
    run(async () => {
      const client = await codeList.client();
      setPreview(readCodePreview(await client.previewContactCode(input)));
    });
  // isContact comes from the preview, as it was before the claim, and decides where an accepted
  // claim leads.
  const claim = ({ isContact }: CodePreview) =>
    run(async () => {
      const client = await codeList.client();
      const { state, peer } = readContactCode(await client.claimContactCode(input, connect.displayName));
      // Runs only after the claim has succeeded; on a failure the code and its preview stay for
      // another try. It also takes the confirm button away before the list is refreshed.
      edit('');
      await codeList.refresh();
      // Three outcomes: a claim not yet accepted, or without a peer, says that confirmation is
      // awaited; an accepted one opens the conversation if the person was a contact already, and
      // otherwise goes back to the menu. tell must come inside the task, since run clears the
      // notice when it starts.
      if (state !== 'accepted' || !peer) connect.tell('Запрос отправлен. Ждём подтверждения близкого.');
      else if (isContact) await connect.openPeer(peer);
      else connect.turnTo('menu');
    });
  // Also guards the keyboard's submit key, which the disabled state of the button doesn't cover. A
  // code of spaces only doesn't count, and neither does any code while an account is required.
  const canCheck = !isBusy && input.trim() !== '' && !connect.required;
  return (
    <>
      <Art kind="code" width={170} />
      <SectionText matchIos accessibilityRole="header" style={entry.title}>
        {t('У меня есть код приглашения')}
      </SectionText>
      <SectionText matchIos style={looks.detail}>
        {t('Вставьте код, который вам прислал ваш знакомый')}
      </SectionText>
      <SectionTextInput
        matchIos
        accessibilityLabel={t('Код приглашения')}
        placeholder="XXXX-XXXX-XXXX-XXXX"
        placeholderTextColor={colors.muted}
        value={input}
        onChangeText={edit}
        onSubmitEditing={() => canCheck && check()}
        maxLength={LONGEST_CODE}
        autoCapitalize="characters"
        autoCorrect={false}
        editable={!isBusy}
        style={entry.input}
      />
      <InvitationButton warm secondary strongSecondary disabled={isBusy} onPress={paste}>
        {t('Вставить код')}
      </InvitationButton>
      <InvitationButton warm disabled={!canCheck} onPress={check}>
        {t('Проверить код')}
      </InvitationButton>
      {preview && (
        <View style={[g.card, styles.card]}>
          <SectionText matchIos accessibilityRole="header" style={g.heading}>
            {preview.name}
          </SectionText>
          <SectionText matchIos style={entry.small}>
            {t('Аккаунт: {0}', [preview.login])}
          </SectionText>
          <SectionText matchIos style={looks.detail}>
            {preview.isContact
              ? t('Вы уже добавили этого человека.')
              : t('Проверьте имя. После добавления вы появитесь в контактах друг у друга.')}
          </SectionText>
          <InvitationButton warm disabled={isBusy} onPress={() => claim(preview)}>
            {preview.isContact ? t('Открыть разговор') : t('Добавить')}
          </InvitationButton>
        </View>
      )}
    </>
  );
}

const looks = themedStyles(() => ({
  detail: { fontSize: uiSize(14), lineHeight: uiSize(20), color: colors.text },
}));

const styles = StyleSheet.create({ card: { padding: uiSize(14) } });
