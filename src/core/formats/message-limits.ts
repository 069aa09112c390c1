/** UTF-16 code units of a message's text. Both texts below name it. */
export const MESSAGE_TEXT_LIMIT = 4000;
export const INVALID_MESSAGE_LENGTH = 'Сообщение должно содержать от 1 до 4 000 символов.';
/** A field that cut what is pasted would lose the end of it: it takes a text whole, or says this. */
export const MESSAGE_TOO_LONG = 'В сообщении может быть не больше 4 000 символов.';
