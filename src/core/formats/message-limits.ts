/** UTF-16 code units of a message's text. */
export const MESSAGE_TEXT_LIMIT = 4000;
/** A field that cut what is pasted would lose the end of it: it takes a text whole, or says this. */
export const MESSAGE_TOO_LONG = 'В сообщении может быть не больше 4 000 символов.';
