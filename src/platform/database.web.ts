import { createStore as createPlainStore, type UseStore } from 'idb-keyval';

const unfinished = new Set<IDBTransaction>();
let isLeft = false;

/**
 * Safari keeps a page that people leave for another address, in case they come back, with its transactions as they are: the
 * next page would wait for their end for ever.
 */
function letGo({ persisted }: PageTransitionEvent): void {
  if (!persisted) return;
  isLeft = true;
  for (const transaction of unfinished) {
    try {
      transaction.abort();
    } catch {
      // It is over already.
    }
  }
}
globalThis.addEventListener?.('pagehide', letGo);
// Whoever does come back finds out anew what is stored.
globalThis.addEventListener?.('pageshow', ({ persisted }) => persisted && location.reload());

export function createStore(database: string, table: string): UseStore {
  const use = createPlainStore(database, table);
  return (mode, work) =>
    use(mode, values => {
      const { transaction } = values;
      unfinished.add(transaction);
      const end = () => unfinished.delete(transaction);
      transaction.addEventListener('complete', end);
      transaction.addEventListener('abort', end);
      // What a page writes as it goes ends by itself.
      if (isLeft && mode === 'readonly') transaction.abort();
      return work(values);
    });
}

/**
 * A table of a database of its own. What is asked of it at the same moment shares a transaction, which takes a browser longer
 * than what is read in it; a reading still knows of every change that was asked for before it. So a reading must ask at once, and
 * leave the transaction itself alone.
 */
export function openTable(database: string, table: string): UseStore {
  const use = createStore(database, table);
  let reading: Promise<IDBObjectStore> | undefined;

  function read(): Promise<IDBObjectStore> {
    const values = use('readonly', values => values);
    const end = () => {
      if (reading === values) reading = undefined;
    };
    values.then(end, end);
    return values;
  }

  return (mode, work) => {
    if (mode === 'readonly') {
      reading ??= read();
      // A value that can't be read breaks off the whole transaction, and must not take the others along.
      return reading.then(work).catch(() => use(mode, work));
    }
    reading = undefined;
    return use(mode, work);
  };
}
