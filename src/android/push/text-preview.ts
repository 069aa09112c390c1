import { previewText } from '@/model/activities/packet-text';

const LONGEST = 160;

/** The first sentence of a message, or else its first line, in one line of at most 160 characters. */
export function notificationPreview(text = ''): string {
  const whole = previewText(text).trim();
  const sentence = /^[\s\S]*?[.!?\u3002\uff01\uff1f](?=\s|$)/.exec(whole)?.[0];
  const part = sentence ?? whole.split(/[\n\r]/, 1)[0]!;
  return [...part.replace(/\s+/g, ' ').trim()].slice(0, LONGEST).join('');
}
