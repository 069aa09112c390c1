import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { ContactCodeItem } from '@/account/invitations/contact-code';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { warmContrastRatio } from '@/ui/theme/warm-palette';
import { contactEntryStyles as entry } from '../look/entry-look';
import { InvitationButton } from '../look/invitation-button';
import { installationMessage, webApplicationLink } from '../look/invitation-texts';
import { InvitationArt } from './invitation-art';
import { validityLine, waitingLine } from './open-codes';
import { NativeInvitationDelivery } from './phone-contacts';
import type { AccountConnect } from './use-account-connect';

type PageProps = { connect: AccountConnect };

export function MenuPage({ connect }: PageProps) {
  return (
    <>
      <Hero
        eyebrow={t('RUVI · ПРИГЛАШЕНИЯ')}
        title={t('Давайте общаться')}
        detail={t('Одна встреча. Много разговоров.')}
      />
      <Choice
        title={t('Пригласить пользователя')}
        detail={`${t('Отправьте ссылку, затем код')} ↗`}
        art="invite"
        onPress={() => {
          connect.go('share');
          connect.createCode();
        }}
      />
      <Choice
        title={t('У меня есть код приглашения')}
        detail={`${t('Осталось познакомиться')} →`}
        art="code"
        onPress={() => connect.go('receive')}
      />
      {(connect.legacy || connect.joined) && (
        <InvitationButton warm secondary onPress={() => connect.go('legacy')}>
          {connect.joined ? t('{0} присоединился', [connect.joined.name]) : t('Ранее отправленное приглашение')}
        </InvitationButton>
      )}
    </>
  );
}

/** Three steps to somebody who may not have the app yet. */
export function SharePage({ connect }: PageProps) {
  const { issued, isBusy } = connect;
  const code = issued?.state === 'ready' ? issued : undefined;
  const link = webApplicationLink() + (code?.setupToken ? `#invite=${code.setupToken}` : '');
  return (
    <>
      <Hero
        eyebrow={t('НОВЫЙ КОНТАКТ')}
        title={t('Пригласить пользователя')}
        detail={t('Три шага до первого разговора')}
      />
      <Stage number={1} title={t('Отправить приглашение')} art="invite">
        <NativeInvitationDelivery onAdded={connect.addFound} />
      </Stage>
      <Stage
        number={2}
        title={t('Поделись кодом')}
        hint={t('Пользователь вставит его в «У меня есть код приглашения».')}
        art="code"
      >
        {code?.code === undefined ? (
          !connect.required && (
            <InvitationButton warm disabled={isBusy} onPress={connect.createCode}>
              {t('Создать код приглашения')}
            </InvitationButton>
          )
        ) : (
          <IssuedCode connect={connect} item={code} code={code.code} />
        )}
      </Stage>
      <Stage number={3} title={t('Отправить веб-приложение')} hint={t('Ссылка и короткая инструкция.')} art="invite">
        <InvitationButton warm disabled={isBusy} onPress={() => connect.share(installationMessage(link))}>
          {t('Отправить ссылку и инструкцию')}
        </InvitationButton>
      </Stage>
    </>
  );
}

function IssuedCode({ connect, item, code }: PageProps & { item: ContactCodeItem; code: string }) {
  const { isBusy } = connect;
  return (
    <>
      <SectionTextInput
        matchIos
        accessibilityLabel={t('Код приглашения')}
        value={code}
        readOnly
        selectTextOnFocus
        style={[entry.input, styles.code]}
      />
      <SectionText matchIos style={entry.small}>
        {validityLine(item)}
      </SectionText>
      <SectionText matchIos accessibilityLiveRegion="polite" style={entry.small}>
        {waitingLine(item)}
      </SectionText>
      <InvitationButton warm onPress={() => connect.share(code)}>
        {t('Отправить код')}
      </InvitationButton>
      <InvitationButton warm secondary strongSecondary disabled={isBusy} onPress={() => connect.copyCode(code)}>
        {t('Скопировать код')}
      </InvitationButton>
      <InvitationButton warm secondary disabled={isBusy} onPress={() => connect.endCode(item.id)}>
        {t('Отменить код')}
      </InvitationButton>
    </>
  );
}

function Hero({ eyebrow, title, detail }: { eyebrow: string; title: string; detail: string }) {
  return (
    <View style={styles.hero}>
      <SectionText matchIos style={looks.eyebrow}>
        {eyebrow}
      </SectionText>
      <SectionText matchIos accessibilityRole="header" style={looks.title}>
        {title}
      </SectionText>
      <SectionText matchIos style={looks.detail}>
        {detail}
      </SectionText>
    </View>
  );
}

type ArtKind = 'invite' | 'code';

export function Art({ kind, width }: { kind: ArtKind; width: number }) {
  // One theme has a pale purple, for its dark bars: on paper nobody would see it.
  const isPale = warmContrastRatio(colors.purple, colors.surface) < 2;
  return (
    <View style={{ alignSelf: 'center', width: uiSize(width), height: (uiSize(width) * 2) / 3 }}>
      <InvitationArt kind={kind} color={kind === 'code' && !isPale ? colors.purple : colors.blue} />
    </View>
  );
}

type ChoiceProps = { title: string; detail: string; art: ArtKind; onPress: () => void };

function Choice({ title, detail, art, onPress }: ChoiceProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={title}
      onPress={onPress}
      style={({ pressed }) => [looks.choice, art === 'invite' && looks.tinted, pressed && styles.pressed]}
    >
      <View style={styles.texts}>
        <SectionText matchIos style={looks.choiceTitle}>
          {title}
        </SectionText>
        <SectionText matchIos style={entry.small}>
          {detail}
        </SectionText>
      </View>
      <Art kind={art} width={80} />
    </Pressable>
  );
}

type StageProps = { number: number; title: string; hint?: string; art: ArtKind; children?: ReactNode };

function Stage({ number, title, hint, art, children }: StageProps) {
  return (
    <View style={[g.card, styles.card]}>
      <View style={styles.stageHead}>
        <View style={styles.texts}>
          <SectionText matchIos style={looks.eyebrow}>{`0${number} / 03`}</SectionText>
          <SectionText matchIos accessibilityRole="header" style={looks.choiceTitle}>
            {title}
          </SectionText>
          {hint !== undefined && (
            <SectionText matchIos style={entry.small}>
              {hint}
            </SectionText>
          )}
        </View>
        <Art kind={art} width={105} />
      </View>
      {children}
    </View>
  );
}

const type = (fontSize: number, lineHeight: number) => ({
  fontSize: uiSize(fontSize),
  lineHeight: uiSize(lineHeight),
});

const looks = themedStyles(() => ({
  eyebrow: { ...type(11, 15), fontWeight: '700', letterSpacing: uiSize(1.2), color: colors.muted },
  title: { ...type(27, 32), fontWeight: '800', color: colors.ink },
  detail: { ...type(14, 20), color: colors.text },
  choiceTitle: { ...type(17, 22), fontWeight: '700', color: colors.ink },
  choice: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(8),
    minHeight: uiSize(96),
    padding: uiSize(14),
    borderWidth: 1,
    borderRadius: uiSize(18),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  tinted: { backgroundColor: colors.blueLight },
}));

const styles = StyleSheet.create({
  hero: { gap: uiSize(4), paddingVertical: uiSize(6) },
  card: { padding: uiSize(14) },
  stageHead: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  texts: { flex: 1, gap: uiSize(3) },
  pressed: { opacity: 0.7 },
  code: { textAlign: 'center', fontFamily: 'monospace', fontSize: uiSize(17) },
});
