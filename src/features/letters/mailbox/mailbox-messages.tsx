import { StyleSheet, View } from 'react-native';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { RevealedPart } from '@/ui/kit/pages/page';
import { SectionText } from '@/ui/kit/text/section-text';
import type { Mailbox } from '../drafts/use-mailbox';

type MailboxMessagesProps = {
  mailbox: Pick<Mailbox, 'notice' | 'error' | 'busy' | 'recorder'>;
  /** Of the texts. */
  color: string;
  /** They stand on a dark ground. */
  dark: boolean;
};

/** What a mailbox has to tell: at the end of its pages, or above what is attached to a letter, which may be long. */
export function MailboxMessages({ mailbox, color, dark }: MailboxMessagesProps) {
  const isOnline = useSocialRuntime(({ online }) => online);
  const { notice, recorder, busy } = mailbox;
  // What is being done stays on show until it is done.
  const Notice = busy ? SectionText : TransientNotice;
  const error = visibleError(mailbox.error || recorder.error);
  if (!notice && !error && isOnline) return null;
  return (
    <View style={styles.lines}>
      {notice !== '' && (
        <RevealedPart key={notice}>
          <Notice matchIos accessibilityLiveRegion="polite" style={[styles.line, { color }]}>
            {t(notice)}
          </Notice>
        </RevealedPart>
      )}
      {error !== '' && (
        <RevealedPart key={error}>
          <TransientNotice stays matchIos role="alert" style={[styles.line, { color: dark ? '#ffc0c8' : '#a03840' }]}>
            {t(error)}
          </TransientNotice>
        </RevealedPart>
      )}
      {!isOnline && (
        <SectionText matchIos style={[styles.line, { color }]}>
          {t('Ждём подключения к серверу. Сохранённые конверты остаются доступны.')}
        </SectionText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  lines: { gap: 8, paddingVertical: 10 },
  line: { fontSize: 15, lineHeight: 21, textAlign: 'center' },
});
