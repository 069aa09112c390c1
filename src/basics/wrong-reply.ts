/** The server has answered with something that it never says. */
export const wrongReply = (): Error => new Error('Неверный ответ сервера.');
