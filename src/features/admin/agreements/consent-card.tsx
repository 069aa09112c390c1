/*
 * Draws one consent record: who agreed, when, to which version, and how long the proof is kept.
 * The card holds no state; its parent decides whether it is open and is told when the button is
 * pressed. The accepted documents are drawn only while it is open, so a long list does not carry
 * every full text at once.
 */
import { View } from 'react-native';
import { dateAndTime, dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import type { ConsentRecord } from './consent-lookup';

/**
 * Gives the day alone and serves the retention limit; the moment of acceptance is written with its
 * time by `dateAndTime`.
 */
const date = dateWriter({ day: '2-digit', month: '2-digit', year: 'numeric' });

type ConsentCardProps = { record: ConsentRecord; isOpen: boolean; onToggle: () => void };

/** One consent, and on request the very text that was agreed to. */
export function ConsentCard({ record, isOpen, onToggle }: ConsentCardProps) {
  const { login, publicKey, acceptedAt, version, region, language, dataConsent, retainedUntil } = record;
  // When `dataConsent` is false, `filter(Boolean)` takes that entry out before the join, so one
  // sentence remains without a trailing space or the word "false".
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {`${login} · ${dateAndTime(acceptedAt)}`}
      </SectionText>
      <SectionText selectable style={g.small}>
        {publicKey}
      </SectionText>
      <SectionText style={g.body}>
        {`${t('Редакция {0}', [version])} · ${region.toUpperCase()} · ${language.toUpperCase()}`}
      </SectionText>
      <SectionText style={g.small}>
        {[
          t('Пользовательское соглашение принято; политика конфиденциальности прочитана.'),
          dataConsent && t('Отдельное согласие на обработку данных получено.'),
        ]
          .filter(Boolean)
          .join(' ')}
      </SectionText>
      {retainedUntil !== undefined && (
        <SectionText style={g.small}>{t('Хранить подтверждение до {0}', [date(retainedUntil)])}</SectionText>
      )}
      <Button secondary onPress={onToggle}>
        {t('Точный текст принятой редакции')}
      </Button>
      {isOpen && <AcceptedText record={record} />}
    </View>
  );
}

/**
 * The digest is printed as it came in the record; nothing here computes it from the paragraphs
 * above it.
 */
function AcceptedText({ record: { documents, digest } }: { record: ConsentRecord }) {
  return (
    <>
      {documents.map(({ id, title, paragraphs }) => (
        <View key={id} style={{ gap: 8 }}>
          <SectionText accessibilityRole="header" style={g.heading}>
            {title}
          </SectionText>
          {paragraphs.map(paragraph => (
            <SectionText key={paragraph} selectable style={g.body}>
              {paragraph}
            </SectionText>
          ))}
        </View>
      ))}
      <SectionText selectable style={g.small}>{`SHA-256: ${digest}`}</SectionText>
    </>
  );
}
