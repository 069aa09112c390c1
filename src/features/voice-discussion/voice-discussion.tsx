/*
 * Makes the messages of a chat lead into the discussion of a voice message, and shows that
 * discussion in a sheet. An index built from the chat's entries tells which discussion a message
 * belongs to; a press stores only keys and a time through `open`, and the thread is looked up
 * again on each render, so the sheet sees new and deleted messages. What the sheet sends goes out
 * as a reply that the index works out for the moment.
 */
import { useMemo, useState } from 'react';
import { useWatched } from '@/basics/use-part';
import { awaitLocalMessageSave } from '@/chat/local-save';
import { language, t } from '@/core/i18n/language';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { createVoiceDiscussions, type VoiceDiscussionMoment, voiceDiscussionReply } from './discussion-index';
import { UNAVAILABLE, VoiceDiscussionSheet } from './discussion-sheet';
import type { MomentContent } from './use-moment-composer';

/** The key of the voice message, and where in its discussion people begin. */
type OpenDiscussion = { root: string; atMs: number; question: string | undefined };

/** People ask about a moment of a voice message, and answer there. */
export const useChatVoiceDiscussion: ChatTool<OpenDiscussion> = ({ chat, entries, nameOf, opened, open, close }) => {
  // The initializer runs once, and the function it returns is kept for all later entries.
  const [find] = useState(createVoiceDiscussions);
  const index = useMemo(() => find(entries), [find, entries]);
  const known = useWatched(index);
  const thread = opened && index.thread(opened.root);

  const send = useSteadyHandler(async (from: OpenDiscussion, moment: VoiceDiscussionMoment, content: MomentContent) => {
    // Words from a sheet that is no longer the opened one get no reply target and are refused, so
    // a late recording can't land in another discussion. The error reaches the composer.
    const replyTo = from === opened ? voiceDiscussionReply(index, moment, language()) : undefined;
    if (!chat || !replyTo) throw new Error(UNAVAILABLE);
    await awaitLocalMessageSave(saved =>
      'text' in content
        ? chat.sendText(content.text, saved, { replyTo })
        : chat.sendVoice(content.voice, { replyTo }, saved, content.place),
    );
  });

  return {
    messageOf: useMemo(() => {
      const show = (entry: ToolEntry) => {
        // Looked up again at the press, as the target may have gone since the message was drawn.
        const target = known.current().target(entry);
        if (!target) return;
        const { thread, question } = target;
        const asked = question && entryKey(question.entry);
        // A message that leads to no question opens the discussion at 0 with nothing to answer.
        open(useChatVoiceDiscussion, { root: entryKey(thread.root), atMs: question?.atMs ?? 0, question: asked });
      };
      return entry => {
        // Messages outside any discussion get neither a press nor a menu row.
        if (!known.current().target(entry)) return undefined;
        const press = () => show(entry);
        return { press, menuRows: [{ title: t('Обсудить момент'), icon: 'chat', run: press }] };
      };
    }, [known, open]),
    window: chat && thread && (
      <VoiceDiscussionSheet
        chat={chat}
        thread={thread}
        atMs={opened.atMs}
        question={opened.question}
        nameOf={nameOf}
        onSend={(moment, content) => send(opened, moment, content)}
        onClose={close}
      />
    ),
  };
};
