import { useChatLetters } from '@/features/letters/chat/chat-letters';
import { usePlaces } from '@/features/places/places';
import { retiredTools } from '@/features/retired-tools/retired-tools';
import { useChallenge } from '@/features/together/challenge/challenge';
import { usePhotoPoint } from '@/features/together/photo-point/photo-point';
import { useSharedCards } from '@/features/together/shared/shared-cards';
import { useSurprise } from '@/features/together/surprise/surprise';
import { useToolsMenu } from '@/features/together/tools/tools-menu';
import { useChatVoiceDiscussion } from '@/features/voice-discussion/voice-discussion';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';

/** What people can do in chats besides talking, a line each. Of a message that two of them know the first one decides. */
export const chatTools = (): readonly ChatTool[] => [
  retiredTools,
  useSharedCards,
  useChallenge,
  useSurprise,
  usePhotoPoint,
  usePlaces,
  useChatVoiceDiscussion,
  useToolsMenu,
  useChatLetters,
];
