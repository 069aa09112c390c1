import { Fragment } from 'react';
import { StyleSheet, View } from 'react-native';
import { usePart } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { memo } from '@/ui/theme/look';
import { colors } from '@/ui/theme/themed-styles';
import { WrittenText } from '../form/written-text';
import { personName, shortTime } from '../moderation/wording';
import type { AdminHelpEntry, AdminHelpMessage } from './help-records';
import { downloadOf, type SupportMailbox } from './support-mailbox';

/** What one person and the support have written to each other. */
export function MessageThread({ mailbox, entry }: { mailbox: SupportMailbox; entry: AdminHelpEntry }) {
  const { thread, sending } = usePart(mailbox, state => ({ thread: state.thread, sending: state.sending }));
  const name = personName(entry);
  return (
    <>
      <View>
        <SectionText accessibilityRole="header" style={g.heading}>
          {name}
        </SectionText>
        {/* Several people may have the same name. */}
        {entry.login !== '' && <SectionText selectable style={g.small}>{`@${entry.login}`}</SectionText>}
      </View>
      {!thread && <SectionText style={g.small}>{t('Загрузка…')}</SectionText>}
      {thread?.nextBefore !== undefined && (
        <Button secondary disabled={sending} onPress={() => void mailbox.readOlder()}>
          {t('Ранее в переписке')}
        </Button>
      )}
      {thread?.items.map(message => (
        <MessageCard key={message.seq} mailbox={mailbox} message={message} person={name} />
      ))}
    </>
  );
}

type MessageCardProps = { mailbox: SupportMailbox; message: AdminHelpMessage; person: string };

const MessageCard = memo(function MessageCard({ mailbox, message, person }: MessageCardProps) {
  const { download, missed } = usePart(mailbox, state => ({ download: state.download, missed: state.missed }));
  const { seq, isAnswer, name, login, time, text, quoted, attachments, actor, answered } = message;
  // Whoever calls themselves “support” must not look like it.
  const look = isAnswer && { backgroundColor: colors.blueLight };
  const status = isAnswer ? t('Ответил: {0}', [actor || '—']) : t(answered ? 'Ответ отправлен' : 'Ожидает ответа');
  return (
    <View style={[g.card, look]}>
      <View>
        <SectionText style={g.label}>{isAnswer ? t('Служба поддержки') : name || login || person}</SectionText>
        <SectionText style={g.small}>{shortTime(time)}</SectionText>
      </View>
      {quoted !== '' && (
        <SectionText numberOfLines={3} style={[g.small, styles.quoted, { borderColor: colors.line }]}>
          {quoted}
        </SectionText>
      )}
      {text !== '' && <WrittenText text={text} />}
      {attachments.map(attachment => {
        const file = downloadOf(seq, attachment.part);
        return (
          <Fragment key={file}>
            <Button
              compact
              secondary
              disabled={download !== ''}
              onPress={() => void mailbox.fetchFile(seq, attachment)}
            >
              {download === file
                ? t('Загружаем…')
                : `${t('Скачать файл: {0}', [attachment.name])} · ${Math.ceil(attachment.bytes / 1024)}\u00a0KB`}
            </Button>
            {missed?.file === file && (
              <SectionText accessibilityRole="alert" style={g.error}>
                {t(missed.reason)}
              </SectionText>
            )}
          </Fragment>
        );
      })}
      <SectionText style={g.small}>{status}</SectionText>
    </View>
  );
});

const styles = StyleSheet.create({ quoted: { paddingLeft: uiSize(8), borderLeftWidth: 3 } });
