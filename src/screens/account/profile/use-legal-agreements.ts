/*
 * Loads the legal documents of a region, keeps the ticks put against them and reports to the
 * parent whether consent is complete. One effect loads anew for each region, language or attempt
 * and clears what belonged to the previous load. Readiness is derived from the documents and
 * ticks, and a second effect passes it on.
 */
import { useEffect, useReducer, useState } from 'react';
import type { LegalConsent } from '@/account/service/confirmation';
import { failureText } from '@/core/i18n/failure-text';
import { language } from '@/core/i18n/language';
import { useServerReturn } from '@/ui/kit/hooks/server-return';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { type LegalDocument, type LegalDocuments, type LegalRegion, loadLegal } from './legal-documents';

/**
 * `consent` comes only with `ready` true. It is missing even then if the edition asks for no
 * consent.
 */
export type ConsentReport = (ready: boolean, consent?: LegalConsent) => void;

type Ticks = Partial<Record<LegalDocument['id'], boolean>>;

/** The documents of a region in the language of the interface, and what the person has agreed to. */
export function useLegalAgreements(isRegistration: boolean, onChange: ConsentReport | undefined) {
  const isRussian = language() === 'ru';
  const documentLanguage = isRussian ? 'ru' : 'en';
  const usual: LegalRegion = isRussian ? 'ru' : 'eu';
  const [chosen, chooseRegion] = useState(usual);
  // Registration ignores the chosen region and follows the interface: Russian gives 'ru', every
  // other language 'eu'.
  const region = isRegistration ? usual : chosen;
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const [loaded, setLoaded] = useState<LegalDocuments>();
  const [failure, setFailure] = useState('');
  const [ticks, setTicks] = useState<Ticks>({});
  const [open, setOpen] = useState<LegalDocument>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads anew
  useEffect(() => {
    // `loadLegal` rejects a cancelled load like a failed one, so both handlers check this signal
    // first. Otherwise leaving a region would show an error for the next.
    const loading = new AbortController();
    setLoaded(undefined);
    setFailure('');
    setTicks({});
    setOpen(undefined);
    loadLegal(region, documentLanguage, loading.signal).then(
      documents => loading.signal.aborted || setLoaded(documents),
      error => loading.signal.aborted || setFailure(failureText(error)),
    );
    return () => loading.abort();
  }, [region, documentLanguage, attempt]);
  useServerReturn(failure !== '', retry);

  // Until the effect above has run, the documents of the last choice are still there.
  const documents = loaded?.region === region && loaded.language === documentLanguage ? loaded : undefined;
  const isReady = !!documents && (!documents.enabled || isAccepted(documents, ticks));
  const report = useSteadyHandler(onChange ?? (() => {}));
  useEffect(() => {
    // Runs when readiness or the edition changes, not on every tick: the first of two required
    // ticks reports nothing new.
    report(isReady, isReady && documents?.enabled ? consentTo(documents) : undefined);
  }, [isReady, documents, report]);

  return {
    region,
    chooseRegion,
    documents,
    failure,
    retry,
    ticks,
    toggle: (id: LegalDocument['id']) => setTicks(now => ({ ...now, [id]: !now[id] })),
    open,
    setOpen,
  };
}

/**
 * With 'eu', terms and privacy are enough; 'ru' needs 'data-consent' too. While `ready` is false,
 * no ticks help.
 */
function isAccepted({ ready, region }: LegalDocuments, ticks: Ticks): boolean {
  return Boolean(ready && ticks.terms && ticks.privacy && (region === 'eu' || ticks['data-consent']));
}

/**
 * Called only once `isAccepted` holds, so the fixed `true` values, and `dataConsent` for 'ru', are
 * backed by real ticks.
 */
function consentTo({ version, digest, region, language }: LegalDocuments): LegalConsent {
  return { version, digest, region, language, terms: true, privacy: true, dataConsent: region === 'ru' };
}
