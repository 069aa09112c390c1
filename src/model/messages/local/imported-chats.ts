import { createListeners } from '@/basics/listeners';

/** Tells that messages were written into the stored histories of chats, which may be open. */
export const chatsImported = createListeners();
