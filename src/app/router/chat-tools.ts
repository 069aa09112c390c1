import { retiredTools } from '@/features/retired-tools/retired-tools';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';

/** What people can do in chats besides talking, a line each. Of a message that two of them know the first one decides. */
export const chatTools = (): readonly ChatTool[] => [retiredTools];
