/*
 * Chooses the line by the recording phase: a note while sending, an indicator while listening, and
 * presence for the rest, 'starting' included.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { RecordingIndicator } from '@/screens/media/recording/recording-indicator';
import { useContactRecording } from './contact-recorder';
import { PresenceLine, StatusText } from './presence';

/** The line below a name: whether the contact is there, or what is being recorded for them. */
export function ContactStatus({ contact, isCentred }: { contact: Contact; isCentred: boolean }) {
  // Subscribed to here, so that a change of phase redraws this line without the whole face around
  // it.
  const { phase, visual } = useContactRecording(contact.publicKey);
  if (phase === 'processing') return <StatusText isCentred={isCentred}>{t('Отправляем…')}</StatusText>;
  if (phase !== 'listening') return <PresenceLine contact={contact} isCentred={isCentred} />;
  return (
    <View testID="contact-recording" style={isCentred && styles.centred}>
      <RecordingIndicator elapsedMs={0} recording={visual} compact />
    </View>
  );
}

const styles = StyleSheet.create({ centred: { alignSelf: 'center' } });
