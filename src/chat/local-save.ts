/** Settles as soon as the message is stored here, whatever becomes of it on its way. */
export function awaitLocalMessageSave(start: (acknowledged: () => void) => unknown): Promise<void> {
  return new Promise((resolve, reject) => {
    // After the first answer the others count for nothing.
    new Promise(finish => finish(start(resolve))).then(
      () => reject(new Error('Не удалось сохранить сообщение.')),
      reject,
    );
  });
}
