import { useState } from 'react';
import type { LegalConsent } from '@/account/service/confirmation';
import { failureText } from '@/core/i18n/failure-text';

const NO_CONSENT = 'Ознакомьтесь с документами и подтвердите согласие.';

type Agreed = { isReady: boolean; given?: LegalConsent | undefined };

/** What somebody new has agreed to. */
export function useConsent() {
  const [agreed, setAgreed] = useState<Agreed>({ isReady: false });
  const [edition, setEdition] = useState(0);
  return {
    ...agreed,
    change: (isReady: boolean, given?: LegalConsent) => setAgreed({ isReady, given }),
    /** Grows when the documents are to be loaded anew. */
    edition,
    /** Does what needs the consent. The server may have newer documents than those on the form, which `showForm` shows then. */
    async require(work: () => Promise<void>, showForm = () => {}) {
      try {
        await work();
      } catch (error) {
        if (failureText(error) !== NO_CONSENT) throw error;
        setEdition(edition + 1);
        showForm();
        throw new Error('Документы изменились. Ознакомьтесь с ними и подтвердите согласие.');
      }
    },
  };
}
