import { useStatusOf } from '@/chat/stories/use-statuses';
import { StoryRing } from '@/ui/kit/people/story-ring';

/** Lies over the picture of a contact who has statuses. Drawn by itself: a new status is no reason to draw the contact again. */
export function ContactRing({ peer, size }: { peer: string; size: number }) {
  const status = useStatusOf(peer);
  return status && <StoryRing unseen={status === 'unseen'} size={size} />;
}
