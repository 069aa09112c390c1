/*
 * Lists the legal documents of a region, opens them for reading and collects a tick for each one
 * that needs consent. `useLegalAgreements` holds the region, the loaded documents, the ticks and
 * the open document, and reports to `onChange`; this component draws that state and passes presses
 * back. In the registration the region is not asked for, elsewhere it is chosen from a list.
 * Loading, failure and drafts each have their own text, and ticks appear only for documents that
 * can be accepted.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { keyboard } from '@/platform/keyboard';
import { Button } from '@/ui/kit/controls/button';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { groupProps } from '@/ui/kit/controls/group-props';
import { linkProps } from '@/ui/kit/controls/link-props';
import { g } from '@/ui/kit/pages/page-styles';
import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { contactEntryStyles, useContactEntryTheme } from '../look/entry-look';
import { Tick } from '../look/tick';
import { RegistrationSection } from '../look/warm-entry';
import { LegalDocumentReader } from './legal-document-reader';
import type { LegalDocument, LegalRegion } from './legal-documents';
import { type ConsentReport, useLegalAgreements } from './use-legal-agreements';

type LegalAgreementsProps = {
  /** In the registration the language decides about the region. */
  registration?: boolean;
  /** Lets somebody who has an account agree as well. */
  existingAccount?: boolean;
  /** Told whether nothing is left to agree to, and what was agreed to. */
  onChange?: ConsentReport;
  /** Called when the documents are loaded once more: what else failed with them can be, too. */
  onRetry?: () => void;
  disabled?: boolean;
  compact?: boolean;
};

/**
 * Drawn in this order. The labels are Russian texts that go through `t` when drawn, so a new one
 * needs its translations.
 */
const regions: readonly [LegalRegion, string][] = [
  ['ru', 'Россия'],
  ['eu', 'Европейский союз / ЕЭЗ'],
];

/**
 * Typed by document id, so a new kind of document does not compile until it has its sentence here.
 * At run time an id without a sentence is still listed for reading, but gets no tick.
 */
const consents: Readonly<Record<LegalDocument['id'], string>> = {
  terms: 'Я принимаю Пользовательское соглашение',
  privacy: 'Я ознакомился с Политикой конфиденциальности',
  'data-consent': 'Я даю согласие на обработку персональных данных',
};

/** The legal documents, to read and to agree to. */
export function LegalAgreements(props: LegalAgreementsProps) {
  const { registration = false, existingAccount = false, onChange, onRetry, disabled = false, compact = false } = props;
  useContactEntryTheme();
  // Called before the early return below, so `onChange` is told that nothing is left to agree to
  // even when nothing is drawn.
  const legal = useLegalAgreements(registration, onChange);
  const { region, documents, failure } = legal;
  // The server asks for no consent, and has nothing to read.
  if (registration && documents?.enabled === false && documents.documents.length === 0) return null;

  const small = registration ? looks.small : g.small;
  // Ticks need all of it: somebody who is to agree, a server that asks for consent, and an edition
  // that is no draft. Until the documents are loaded this is undefined, which draws nothing.
  // Consent to data processing also needs the Russian region, so three documents give three ticks
  // there and two in the other.
  const asksConsent = (registration || existingAccount) && documents?.enabled && documents.ready;
  // The registration uses a fixed 44, while elsewhere the height follows the interface scale, from
  // 44, or from 40 when compact.
  const tickHeight = registration ? 44 : uiSize(compact ? 40 : 44);
  // The keyboard goes first, since the registration may have a field in focus and the reader would
  // open with the keyboard still up.
  const read = (document: LegalDocument) => {
    keyboard.dismiss();
    legal.setOpen(document);
  };
  // Shown in the registration only, where no region can be chosen, so the text itself has to say
  // whose rules apply. Anything but the Russian region gets the European text.
  const intro =
    region === 'ru'
      ? 'Документы для регистрации в Rivu в России. Ознакомьтесь с ними и подтвердите согласие ниже.'
      : 'Документы для регистрации в Vodudi: условия и требования Европейского союза и ЕЭЗ. Ознакомьтесь с ними и подтвердите согласие ниже.';
  return (
    <View style={{ gap: uiSize(compact ? 6 : 10) }}>
      {registration ? (
        <>
          <RegistrationSection title={t('Пользовательские соглашения')} icon="shield" />
          <SectionText matchIos style={small}>
            {t(intro)}
          </SectionText>
        </>
      ) : (
        <>
          <SectionText accessibilityRole="header" style={g.heading}>
            {t('Пользовательские соглашения')}
          </SectionText>
          <SectionText style={small}>
            {t('Выберите свой регион. Язык приложения не определяет применимое право.')}
          </SectionText>
          <View {...groupProps('radiogroup')}>
            {regions.map(([id, label]) => {
              const isChosen = id === region;
              // The mark is part of the visible text, as in “● Россия”. The accessibility label
              // leaves it out, because `choiceProps` already receives whether the option is
              // chosen.
              const option = `${isChosen ? '●' : '○'} ${t(label)}`;
              return (
                <Pressable
                  key={id}
                  {...choiceProps('radio', isChosen)}
                  accessibilityLabel={t(label)}
                  disabled={disabled}
                  onPress={() => legal.chooseRegion(id)}
                  style={styles.line}
                >
                  <SectionText style={g.body}>{option}</SectionText>
                </Pressable>
              );
            })}
          </View>
        </>
      )}
      {failure ? (
        <>
          <SectionText accessibilityRole="alert" style={g.error}>
            {t(failure)}
          </SectionText>
          <Button
            compact
            secondary
            onPress={() => {
              // Loads the documents again, then lets the surrounding form repeat its own failed
              // requests with the same press.
              legal.retry();
              onRetry?.();
            }}
          >
            {t('Попробовать снова')}
          </Button>
        </>
      ) : (
        !documents && <SectionText style={small}>{t('Загружаем документы…')}</SectionText>
      )}
      {documents && (
        <>
          {!documents.ready && (
            <SectionText style={small}>
              {t('Проект документов: реквизиты и условия ещё уточняются. Принятие этой редакции пока недоступно.')}
            </SectionText>
          )}
          {documents.documents.map(document => (
            <View key={document.id}>
              <Pressable {...linkProps(() => read(document))} style={[styles.line, styles.link]}>
                <SectionText matchIos={registration} style={contactEntryStyles.legalLink}>
                  {document.title}
                </SectionText>
              </Pressable>
              {asksConsent && consents[document.id] && (document.id !== 'data-consent' || region === 'ru') && (
                <Tick
                  label={t(consents[document.id])}
                  isTicked={legal.ticks[document.id] === true}
                  disabled={disabled}
                  onPress={() => legal.toggle(document.id)}
                  minHeight={tickHeight}
                  size={compact ? 19 : 22}
                />
              )}
            </View>
          ))}
          <SectionText style={small}>
            {documents.documents.length > 0
              ? t('Редакция {0}', [documents.version])
              : t('На этом сервере документов нет.')}
          </SectionText>
        </>
      )}
      <LegalDocumentReader
        document={legal.open}
        version={documents?.version}
        registration={registration}
        onClose={() => legal.setOpen(undefined)}
      />
    </View>
  );
}

/**
 * Made through `themedStyles` because it depends on the theme's colors; the sheet below holds
 * sizes only and can stay static.
 */
const looks = themedStyles(() => ({ small: registrationAppearance(uiSize, colors).small }));

/**
 * `line` gives regions and document links the same minimum height, so that a short text still
 * leaves enough room to press.
 */
const styles = StyleSheet.create({
  line: { minHeight: uiSize(44), justifyContent: 'center' },
  // Close to its own tick below, away from the one above.
  link: { justifyContent: 'flex-end', paddingBottom: uiSize(2) },
});
