import type { MailboxDraft } from '@/model/letters/drafts/mailbox-draft';
import { TEXT_LIMIT } from '@/model/letters/social-letter';

/** Words for a letter, proposed to whoever writes it. Some have a title alone. */
export type LetterIdea = { title: string; text?: string | undefined };

type Words = Pick<MailboxDraft, 'title' | 'text'>;

/** Whether an idea can go in at once: it would take the place of nothing. */
export function hasRoomFor({ text }: LetterIdea, written: Words): boolean {
  return !written.title.trim() && (text === undefined || !written.text.trim());
}

/** The words of a letter with an idea in them; nothing when they get too long. */
export function withIdea(written: Words, idea: LetterIdea, how: 'append' | 'replace'): Words | undefined {
  const words =
    how === 'replace'
      ? { title: idea.title, text: idea.text ?? written.text }
      : {
          title: written.title.trim() ? written.title : idea.title,
          text: appendedText(written.text, idea.text ?? idea.title),
        };
  return words.text.length > TEXT_LIMIT ? undefined : words;
}

function appendedText(text: string, more: string): string {
  return text ? `${text}\n\n${more}` : more;
}
