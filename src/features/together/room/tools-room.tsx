/*
 * Lets people choose recipients for one tool and opens it in the chat they stand for. The
 * selection resolves to one `source`, unless `other` names a chat that takes its place. Several
 * contacts have no `source` yet, so `makeRoom` first creates a group for them and makes it
 * `other`. Opening goes through `due`, which only records the wish: an effect carries it out in
 * the first render in which the `source` is free. `select` resets `other`, `due` and the error, so
 * it has to run before they are set.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { requestTogetherChat } from '@/chat/chat-requests';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { hex } from '@/core/crypto/codecs';
import { t } from '@/core/i18n/language';
import { EXPERIMENT_MAX_PARTICIPANTS } from '@/model/activities/experiment/packet';
import type { ToolEntry } from '@/model/activities/packet-text';
import { randomBytes } from '@/platform/random';
import { useChatTools } from '@/screens/chat/tools/use-chat-tools';
import { useMessenger } from '@/screens/shell/messenger-context';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { ChallengeLobby } from '../challenge/lobby';
import { PhotoPointLobby } from '../photo-point/lobby/lobby';
import { validTogetherRecipients } from '../recipients/recipients';
import { TogetherRecipientsPanel } from '../recipients/recipients-panel';
import { type TogetherSource, useTogetherSourceGetter, useTogetherSources } from '../recipients/sources';
import { SurpriseHistoryDismissArea } from '../surprise/dismiss-area';
import { RolesLobby } from '../surprise/lobby/lobby';
import { beginTool } from '../tools/begin-tool';
import type { TogetherTool } from '../tools/catalogue';
import { TogetherWarmArt } from '../tools/warm-art';
import { PastSurprises } from './past-surprises';

/**
 * Kept in Russian and translated at each use. The title also goes to `createTogether` with a new
 * room.
 */
const titles: { readonly [tool in TogetherTool]: string } = {
  point: 'Покажи где',
  surprise: 'Сговорились',
  challenge: 'Челендж',
  help: 'Наши помогут',
};

const UNAVAILABLE = 'Чат или фотография больше недоступны.';

type ToolsRoomProps = {
  tool: TogetherTool;
  /** The contact with whom it is to be done. */
  initialPeer?: string;
  /** Closes all this, and calls what leads to a chat. */
  onExitToChat: (showChat: () => void) => void;
};

/** A chat that isn't chosen in the list: one that was made for several people, or that of an earlier surprise. */
type OtherChat = { id: string; returnId: string };

/** Where people begin something together outside of any chat: they choose with whom, and do it in that chat. */
export function TogetherToolsRoom({ tool, initialPeer, onExitToChat }: ToolsRoomProps) {
  // The challenge offers only chats with a `summary`, so a contact chosen beforehand could never
  // be valid there.
  const [selected, setSelected] = useState<readonly string[]>(
    initialPeer && tool !== 'challenge' ? [`personal:${initialPeer}`] : [],
  );
  const [other, setOther] = useState<OtherChat>();
  /** What to open as soon as its chat can take it: something new, or what this message belongs to. */
  const [due, setDue] = useState<'new' | ToolEntry>();
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  const isShown = useShown();
  const groups = useGroups(({ hub }) => hub);
  const isCovered = useMessenger(({ chatCovered }) => chatCovered);

  // Rooms with a purpose are included, because `other` may be one of them and past surprises are
  // read from them. `choices` leaves them out again.
  const all = useTogetherSources(true);
  // For use after a wait, when `all` of the render that began the work is out of date.
  const currentChats = useTogetherSourceGetter();
  const choices = all.filter(({ chat }) => !chat.summary?.purpose).flatMap(source => offered(tool, source));
  const recipients = validTogetherRecipients(selected, choices);
  // When `other` is set but no longer found, there is no `source` at all, rather than that of the
  // selection. Two or more recipients also give none, and this is what sends `onOpen` to
  // `makeRoom`.
  const source = other ? all.find(({ id }) => id === other.id) : recipients.length === 1 ? recipients[0] : undefined;
  const isFree = !isCovered && !!source?.writable;

  // The owner's key is read before leaving, so the callback doesn't depend on what is drawn by the
  // time it runs. Without a `source` nothing happens.
  const leaveFor = (id: string) => {
    const owner = source?.chat.publicKey;
    if (owner) onExitToChat(() => requestTogetherChat({ owner, id }));
  };
  const tools = useChatTools({
    chat: source?.chat,
    name: recipients.length > 1 ? recipients.map(({ name }) => name).join(', ') : (source?.name ?? ''),
    people: source?.participants ?? [],
    nameOf: key => all.flatMap(each => each.participants).find(one => one.publicKey === key)?.name ?? t('Вы'),
    messages: source?.chat.messages ?? [],
    canWrite: !!source?.writable,
    canStay: !!source?.writable,
    isFree,
    begin: open => open(),
    showNewest: () => leaveFor(source?.id ?? ''),
    wordsTo: all.find(({ id }) => id === other?.returnId)?.chat,
    // From a surprise one comes back to the list of them.
    afterwards: () => tool !== 'surprise' && leaveFor(other?.returnId ?? source?.id ?? ''),
  });
  // Runs after every render, since `isFree` and `tools` may differ each time. A `due` whose chat
  // isn't there yet or is covered simply waits. It is cleared before opening, so that the next
  // render doesn't open the tool again.
  useEffect(() => {
    if (!due || !isFree) return;
    setDue(undefined);
    if (due === 'new') beginTool(tools.open, tool);
    else tools.openMessage(due);
  });

  // Lives across renders without causing one. The keys in `people` are sorted, so choosing a then
  // b is the same attempt as b then a and keeps its `cardId`, while other people get a new one.
  const attempt = useRef({ people: '', cardId: '' });
  const makeRoom = () =>
    run(async () => {
      // Also narrows `tool` to the two kinds for which a room can be made. Help keeps its button
      // off for several contacts, and the challenge offers none.
      if (!groups || (tool !== 'point' && tool !== 'surprise')) throw new Error(UNAVAILABLE);
      // Several valid recipients can't include a group, because `validTogetherRecipients` refuses
      // one beside anybody else. That is why a `peer` is taken for granted.
      const members = recipients.map(({ chat, name }) => ({ publicKey: chat.peer!, name }));
      const people = members
        .map(({ publicKey }) => publicKey)
        .sort()
        .join();
      // Who tries again gets the room that the first attempt may have made.
      if (people !== attempt.current.people) attempt.current = { people, cardId: hex(randomBytes(16)) };
      const { id } = await groups.createTogether(tool, attempt.current.cardId, t(titles[tool]), members);
      // The screen may have gone during the wait. The room then exists, but nothing is opened.
      if (!isShown.current) return;
      // `all` dates from the render in which the button was pressed, before the room was made. The
      // getter reads the chats anew, rooms included.
      const made = currentChats(true).find(({ chat }) => chat.summary?.id === id);
      if (!made?.writable) throw new Error(UNAVAILABLE);
      // The room isn't among the choices, so the way back leads to the chat with the first
      // recipient.
      setOther({ id: made.id, returnId: recipients[0]!.id });
      setDue('new');
    }, setError);

  // A new choice drops the other chat, an opening that still waits, and the last error, so nothing
  // opens for people who are no longer chosen.
  const select = (ids: readonly string[]) => {
    setOther(undefined);
    setDue(undefined);
    setError('');
    setSelected(ids);
  };
  // With a `source`, `canOpen` asks that it is free. Without one, it takes at least two
  // recipients, an uncovered screen, loaded groups and a tool other than help.
  const lobby = {
    choices,
    busy: isBusy || tools.isOpen,
    error,
    canOpen: source ? isFree : recipients.length > 1 && !isCovered && !!groups && tool !== 'help',
    onOpen: () => (source ? setDue('new') : void makeRoom()),
  };
  const chosen = { ...lobby, selectedIds: selected, onSelect: select };
  // Opens an earlier surprise in its own chat. If that chat is among the choices, it is also
  // selected and returned to. Otherwise the selection is emptied, and the way back is the personal
  // chat with the first participant who isn't the user.
  const reopen = ({ id, chat, participants }: TogetherSource, entry: ToolEntry) => {
    const isListed = choices.some(each => each.id === id);
    const peer = participants.find(({ publicKey }) => publicKey !== chat.publicKey)?.publicKey;
    // Must come before the two calls below, because it clears both `other` and `due`.
    select(isListed ? [id] : []);
    setOther({ id, returnId: isListed ? id : `personal:${peer}` });
    setDue(entry);
  };

  // Functions rather than elements, so that only the page of the current tool is built.
  const pages: { readonly [tool in TogetherTool]: () => ReactNode } = {
    point: () => (
      <PhotoPointLobby
        {...lobby}
        title={t(titles.point)}
        selected={selected}
        onChange={select}
        disabled={lobby.busy}
        pending={isBusy}
        canNext={lobby.canOpen}
        onNext={lobby.onOpen}
      >
        {tools.strips}
      </PhotoPointLobby>
    ),
    challenge: () => <ChallengeLobby {...chosen} />,
    surprise: () => (
      <SurpriseHistoryDismissArea style={{ flex: 1 }}>
        <RolesLobby
          {...chosen}
          history={<PastSurprises sources={all} enabled={!lobby.busy && !isCovered} onOpen={reopen} />}
        />
      </SurpriseHistoryDismissArea>
    ),
    help: () => (
      <TogetherRecipientsPanel
        {...lobby}
        title={t(titles.help)}
        art={<TogetherWarmArt kind="help" size={78} />}
        selected={selected}
        onChange={select}
      />
    ),
  };
  return (
    <>
      {pages[tool]()}
      {tools.window}
    </>
  );
}

/**
 * The challenge leaves out chats without a `summary`. A chat with too many participants for a
 * surprise stays in the list but counts as not writable, so it can't become a recipient. It is a
 * copy, and the entry in `all` keeps its own `writable`.
 */
function offered(tool: TogetherTool, source: TogetherSource): TogetherSource[] {
  if (tool === 'challenge' && !source.chat.summary) return [];
  const isTooLarge = tool === 'surprise' && source.participants.length > EXPERIMENT_MAX_PARTICIPANTS;
  return [isTooLarge ? { ...source, writable: false } : source];
}
