/*
 * Fetches the legal documents for one region and language, and passes the reply on only if it
 * answers that very request. `loadLegal` joins the caller's signal and a time limit in one
 * controller, and gives every failure the same message. `isEdition` stands between the parsed JSON
 * and the typed result.
 */
import type { LegalConsent } from '@/account/service/confirmation';
import { nativeServerOrigin } from '@/account/service/origin';
import { isRecord } from '@/basics/record-checks';
import { serverFetch } from '@/net/route/server-route';

export type LegalRegion = LegalConsent['region'];
export type LegalLanguage = LegalConsent['language'];

export type LegalDocument = {
  id: 'terms' | 'privacy' | 'data-consent';
  title: string;
  paragraphs: readonly string[];
};

/** One edition of the documents that apply in a region. */
export type LegalDocuments = Pick<LegalConsent, 'version' | 'digest' | 'region' | 'language'> & {
  /** False where the server asks for no consent. */
  enabled: boolean;
  /** False for a draft, which nobody can accept yet. */
  ready: boolean;
  documents: readonly LegalDocument[];
};

const TIMEOUT_MS = 15_000;

export async function loadLegal(
  region: LegalRegion,
  language: LegalLanguage,
  signal?: AbortSignal,
): Promise<LegalDocuments> {
  const own = new AbortController();
  const abort = () => own.abort();
  const timer = setTimeout(abort, TIMEOUT_MS);
  signal?.addEventListener('abort', abort);
  // A signal aborted earlier doesn't fire its event again, so the listener alone would miss it.
  if (signal?.aborted) abort();
  try {
    const response = await serverFetch(`${nativeServerOrigin()}/api/legal?region=${region}&language=${language}`, {
      redirect: 'error',
      signal: own.signal,
    });
    const reply: unknown = await response.json();
    if (!response.ok || !isEdition(reply, region, language)) throw new Error('No documents');
    return reply;
  } catch {
    // Timeout, cancelling, broken JSON and a refused reply look alike from outside. A caller that
    // cancels has to check its own signal to tell.
    throw new Error('Не удалось загрузить документы.');
  } finally {
    // Needed after success and failure alike: otherwise the timer would run on and the listener
    // would stay on the caller's signal.
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

function isEdition(reply: unknown, region: LegalRegion, language: LegalLanguage): reply is LegalDocuments {
  return (
    isRecord(reply) &&
    typeof reply.digest === 'string' &&
    reply.region === region &&
    reply.language === language &&
    Array.isArray(reply.documents) &&
    reply.documents.every(
      document =>
        isRecord(document) &&
        typeof document.title === 'string' &&
        Array.isArray(document.paragraphs) &&
        document.paragraphs.every(paragraph => typeof paragraph === 'string'),
    )
  );
}
