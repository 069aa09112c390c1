/*
 * Joins surprises and requests for help to a chat: cards for messages, a strip of news and the
 * window of an opened activity. All of it rests on one `presentation` made from the entries and
 * people of the chat. Strip and window take it directly, whereas cards watch it through a record
 * and so follow changes by themselves. A press on a card calls `open`, and what it names comes
 * back as `opened` and mounts `OpenPanel`. Without a `chat` there are read-only cards and neither
 * strip nor window.
 */
import { useMemo } from 'react';
import { usePart, useWatched, type WatchedRecord } from '@/basics/use-part';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import { chooseTogetherMessage } from '@/model/activities/choose-together';
import { experimentMessage } from '@/model/activities/experiment/packet';
import {
  type SurprisePresentation,
  surpriseEntries,
  surprisePresentation,
  surpriseSummary,
} from '@/model/activities/experiment/surprise';
import { entryKey, entryRef, type ToolEntry } from '@/model/activities/packet-text';
import { sharedRhythmMessage } from '@/model/activities/rhythm/packet';
import type { AnyMessage, MessageRef } from '@/model/messages/message-records';
import type { ChatTool, ToolChat } from '@/screens/chat/tools/chat-tool';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import { useTask } from '@/ui/kit/hooks/use-task';
import { useShownEntries } from '../activity/use-shown-entries';
import { ActivityWindow } from '../frame/activity-screen';
import { useNewEntries } from '../seen/use-seen';
import { isActiveTogetherExperimentTool, type TogetherExperiment } from '../tools/catalogue';
import { useStepSender } from '../tools/tool-sender';
import { TogetherToolsSheet } from '../tools/tools-sheet';
import { SurpriseNews } from './activity';
import { TogetherPlayMessage } from './cards/play-message';
import { TogetherExperimentPanel } from './experiment-panel';

/** Something new, or what the message `root` has begun. */
export type OpenExperiment = { tool: TogetherExperiment; root?: MessageRef };

/** People share out the tasks of a surprise, or ask each other for help. */
export const useSurprise: ChatTool<OpenExperiment> = tool => {
  const { chat, entries, people, nameOf, opened, open, openMessage } = tool;
  // Compared by identity: the caller has to pass the same arrays while nothing has changed, or all
  // entries are gone through again at each drawing.
  const presentation = useMemo(() => surprisePresentation(entries, people), [entries, people]);
  // `messageOf` depends on this record and not on `presentation`, which would give it a new
  // identity with each new step in the chat.
  const surprises = useWatched(presentation);
  const { shown, onShown } = useShownEntries();
  // Joined into a string to be compared by its content: a new presentation with the same threads
  // leaves `messageOf` as it is, while one more thread changes “a,b” to “a,b,c” and renews it.
  const roots = [...presentation.index.threads.keys()].join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a card can be opened once it is known what it belongs to
  const messageOf = useMemo(
    () => (entry: ToolEntry) => {
      // Undefined leaves the message to be drawn in some other way.
      if (!isPlay(entry.message)) return undefined;
      if (!chat) return readOnlyMessage(entry);
      return playMessage(entry, { chat, surprises, nameOf, open: what => open(useSurprise, what) });
    },
    [chat, surprises, nameOf, open, roots],
  );
  return {
    messageOf,
    hidden: presentation.hidden,
    onShown,
    strip: chat && (
      <SurpriseNews chat={chat} entries={entries} surprises={presentation} shown={shown} onOpen={openMessage} />
    ),
    window: chat && opened && <OpenPanel {...tool} chat={chat} opened={opened} index={presentation.index} />,
  };
};

type ShownSurprises = {
  chat: OpenChat;
  surprises: WatchedRecord<SurprisePresentation>;
  nameOf: (publicKey: string) => string;
  open: (what: OpenExperiment) => void;
};

/**
 * A message counts as soon as one of the three formats can read it. It may still belong to no
 * thread, which `playMessage` has to allow for.
 */
const isPlay = (message: AnyMessage) =>
  !!(experimentMessage(message) ?? chooseTogetherMessage(message) ?? sharedRhythmMessage(message));

/** Without a way to the server a chat can only be read, and it isn't known yet who wrote what. */
function readOnlyMessage(entry: ToolEntry): ToolMessage {
  // Judged by the packet alone, since the width has to be known here without any thread.
  const packet = experimentMessage(entry.message);
  return {
    isWide: packet?.kind === 'start' && packet.tool === 'surprise',
    card: <TogetherPlayMessage entry={entry} organizerName="" />,
  };
}

function playMessage(entry: ToolEntry, { open, ...shown }: ShownSurprises): ToolMessage {
  const key = entryKey(entry);
  // Read once, when the card is made, and not watched. That is why `messageOf` has to be renewed
  // when threads are added: a card made before its thread was known would keep having nothing to
  // open.
  const { index, roots } = shown.surprises.current();
  // Two steps: from the message to the thread it belongs to, then to the thread itself. So a later
  // step opens the same activity as the message that began it. Without a thread `root` is
  // undefined and the card gets no button.
  const thread = index.threads.get(index.targets.get(key) ?? '');
  const tool = thread?.root.packet.tool;
  const root = thread && entryRef(thread.root.entry);
  // What people can't do any more is only shown.
  const show = root && isActiveTogetherExperimentTool(tool) ? () => open({ tool, root }) : undefined;
  // Looks for the key of the message itself and not of its thread, so a later step of a surprise
  // is not made wide.
  return { isWide: roots.has(key), open: show, card: <PlayCard {...shown} entry={entry} onOpen={show} /> };
}

type PlayCardProps = Omit<ShownSurprises, 'open'> & { entry: ToolEntry; onOpen: (() => void) | undefined };

/** It follows its surprise by itself: no row of the chat is drawn for that. */
function PlayCard({ chat, surprises, nameOf, entry, onOpen }: PlayCardProps) {
  const key = entryKey(entry);
  // Goes the same way as `playMessage`, but watched, so the card is drawn anew when its part
  // changes. `surprise` is found by the message's own key, and without it the card shows no
  // progress.
  const { thread, surprise } = usePart(surprises, ({ index, roots }) => ({
    thread: index.threads.get(index.targets.get(key) ?? ''),
    surprise: roots.get(key),
  }));
  // A hook can't be skipped, so a card without a surprise asks about an empty list. One activity
  // goes in, and its number is the first of the result.
  const [unread] = useNewEntries([{ activity: 'surprise', chat, entries: surprise ? surpriseEntries(surprise) : [] }]);
  // The organizer is the author of the message that began the thread, even on a later step. While
  // no thread is known, it is the author of the message itself.
  return (
    <TogetherPlayMessage
      entry={entry}
      tool={thread?.root.packet.tool}
      onOpen={onOpen}
      organizerName={nameOf(thread?.root.entry.author ?? entry.author)}
      surpriseSummary={surprise && surpriseSummary(surprise, unread, chat.publicKey)}
    />
  );
}

/**
 * Narrows what may be missing in `ToolChat`: the panel is mounted only when both `chat` and
 * `opened` are there.
 */
type OpenPanelProps = ToolChat<OpenExperiment> & {
  chat: OpenChat;
  opened: OpenExperiment;
  index: SurprisePresentation['index'];
};

function OpenPanel({ chat, name, people, opened, index, close, showNewest, afterwards }: OpenPanelProps) {
  const { tool, root } = opened;
  const { isBusy, run } = useTask();
  // Makes a handler for leaving. It does nothing while a task runs, so the panel isn't taken away
  // from under it. Otherwise it closes first and then goes on: `leave(showNewest)` closes the
  // window and afterwards shows the newest messages.
  const leave = (next?: () => void) => () => {
    if (isBusy) return;
    close();
    next?.();
  };
  const send = useStepSender(chat);
  // The same for both frames, so the panel behaves alike in each; without a `root` it is about
  // something new.
  const panel = { tool, chat, room: name, people, index, root, send, isBusy, run, discuss: leave(showNewest) };
  // Help opens in a sheet and just closes; anything else takes a window of its own and calls
  // `afterwards` once it is closed.
  if (tool === 'help') {
    return (
      <TogetherToolsSheet title={t('Наши помогут')} busy={isBusy} onClose={leave()}>
        <TogetherExperimentPanel {...panel} close={leave()} />
      </TogetherToolsSheet>
    );
  }
  return (
    <ActivityWindow service="surprise" busy={isBusy} onBack={leave(afterwards)}>
      <TogetherExperimentPanel {...panel} close={leave(afterwards)} />
    </ActivityWindow>
  );
}
