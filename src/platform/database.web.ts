import { createStore, type UseStore } from 'idb-keyval';

/**
 * A table of a database of its own. What is asked of it at the same moment shares a transaction, which takes a browser longer
 * than what is read in it; a reading still knows of every change that was asked for before it.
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
      return reading.then(work);
    }
    reading = undefined;
    return use(mode, work);
  };
}
