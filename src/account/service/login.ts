/** The one form in which a login is sent, stored and compared. */
export function normalizeLogin(text: string): string {
  const login = text.trim().toLowerCase();
  if (!/^[0-9a-zа-яё][0-9a-zа-яё._-]{2,39}$/.test(login)) {
    throw new Error('Логин: от 3 до 40 букв или цифр, без пробелов.');
  }
  return login;
}
