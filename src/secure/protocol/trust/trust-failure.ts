/** How every refusal of the trust model reads. */
export function trustFailure(): Error {
  return new Error('Не удалось подтвердить защиту переписки. Данные сохранены.');
}

export function requireTrust(isSound: boolean): asserts isSound {
  if (!isSound) throw trustFailure();
}
