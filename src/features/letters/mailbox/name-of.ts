import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';

/** What somebody is called who wrote or gets a letter. */
export const nameOf = (contact: Contact | undefined): string => contact?.name ?? t('Близкий человек');
