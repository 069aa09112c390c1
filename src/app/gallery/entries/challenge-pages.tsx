/*
 * Shows the pages of a challenge, from the empty list to the finished thread, on made-up chats.
 * `play` writes the messages of a challenge with the real packet and step builders, and `chatOf`
 * wraps them as an open chat seen by Anna. Each page runs the real session hook on such a chat,
 * then lays a fixed page name and sample values over the result. Photos are bundled pictures,
 * found again through the digest in their attachment. The played chats are built once, when the
 * module loads, and share one message counter.
 */
import { useEffect, useMemo, useState } from 'react';
import { View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import type { Attachment } from '@/core/formats/attachment';
import { ChallengePageOf, isViewer } from '@/features/together/challenge/challenge-panel';
import { ChallengeLobby } from '@/features/together/challenge/lobby';
import { keepMedium, type Medium } from '@/features/together/challenge/media/medium';
import type { ChallengeForm } from '@/features/together/challenge/session/challenge-form';
import {
  type ChallengeSession,
  useChallengeSession,
} from '@/features/together/challenge/session/use-challenge-session';
import type { ChallengePageName } from '@/features/together/challenge/session/use-pages';
import { ActivityScreen } from '@/features/together/frame/activity-screen';
import { ActivityThemeChoices } from '@/features/together/frame/theme-choices';
import type { TogetherSource } from '@/features/together/recipients/sources';
import type { ChallengeDraft } from '@/model/activities/challenge/drafts';
import { type ChallengePacket, encodeChallenge } from '@/model/activities/challenge/packet';
import {
  challengeLaunch,
  challengeOptions,
  challengeRosterChunk,
  challengeSnapshotChunk,
  createChallengeContribution,
  createChallengeFinish,
  createChallengePlan,
} from '@/model/activities/challenge/steps';
import { buildChallengeIndex, type ChallengeThread } from '@/model/activities/challenge/threads';
import { entryRef, type ToolEntry } from '@/model/activities/packet-text';
import type { ChatMessage, MessageRef } from '@/model/messages/message-records';
import { artwork } from '@/platform/artwork';
import type { GalleryEntry } from '../entries';

/**
 * Each key is one hex letter repeated to 64 characters. The cast fixes the length at four, which a
 * mapped array does not tell the compiler.
 */
const [anna, boris, vera, gleb] = ['a', 'b', 'c', 'd'].map(letter => letter.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const people = [
  { publicKey: anna, name: 'Анна' },
  { publicKey: boris, name: 'Борис Константинов' },
  { publicKey: vera, name: 'Вера' },
  { publicKey: gleb, name: 'Глеб' },
];
const groupId = 'e'.repeat(32);
const title = 'Лето в одном кадре';
const description = 'Покажите, что у вас сейчас пахнет летом, и передайте дальше';

const pictures = [
  'photo-point-reference/workshop-sample',
  'challenge-reference/route-hero',
  'roles-reference/workshop-sample',
];
/**
 * The place wraps around the list, so every whole number from 0 up has a picture: place 4 of three
 * takes the second.
 */
const addressOf = (place: number) => (artwork(pictures[place % pictures.length]!) as unknown as { uri: string }).uri;
/**
 * The digest is the place itself in hex, not a hash. `readPhoto` parses it back to find the
 * picture: 26 becomes zeros ending in `1a`, which reads as 26 again.
 */
const digestOf = (place: number) => place.toString(16).padStart(64, '0');
const photo = (place: number): Attachment => ({
  name: 'photo.png',
  mime: 'image/png',
  kind: 'image',
  bytes: 9,
  parts: 1,
  digest: digestOf(place),
});

/**
 * Shared by all played challenges, so no message id repeats between them and each message is a
 * minute later than the one before.
 */
let written = 0;

/** A challenge as these people have played it so far. */
function play(who: readonly string[], { isLaunched = true, isFinished = false } = {}): readonly ToolEntry[] {
  // `say` adds to this list and `now` reads it back, so each step builds on the messages already
  // written.
  const entries: ToolEntry[] = [];
  // Writes one message and returns its reference, which later packets point to. With a photo the
  // packet travels as the caption and the text stays empty. Only the plan is written without a
  // root, since its own reference becomes the root.
  const say = (author: string, packet: ChallengePacket, root?: MessageRef, isPhoto = false): MessageRef => {
    const id = (++written).toString(16).padStart(32, '0');
    const text = encodeChallenge(packet);
    const message: ChatMessage = {
      id,
      from: author === anna ? 'me' : 'peer',
      text: isPhoto ? '' : text,
      status: 'delivered',
      time: 1_760_000_000_000 + written * 60_000,
      ...(isPhoto && { attachment: { ...photo(written), caption: text } }),
      ...(root && challengeOptions(root, title)),
    };
    entries.push({ author, message });
    return { author, id };
  };
  // The index is built anew at each call, because a step has to see what was said just before it.
  // The plan must already be written, or there is no thread to return.
  const now = (): ChallengeThread => buildChallengeIndex(entries, { groupId }).threads.values().next().value!;

  const members = people.map(({ publicKey }) => publicKey);
  // The first in `who` owns the challenge, Boris if the list is empty. The owner heads the roster
  // and the rest keep their order: for Boris it is Boris, Anna, Vera, Gleb.
  const [owner = boris] = who;
  const roster = [owner, ...members.filter(member => member !== owner)];
  const plan = { groupId, title, description, mode: 'free' as const, comment: 'Мята с дачи', owner };
  const root = say(owner, createChallengePlan({ ...plan, participants: roster }), undefined, true);
  if (!isLaunched) return entries;
  // The inner call runs first: the roster is written, and the launch then carries its reference.
  say(owner, challengeLaunch(root, say(owner, challengeRosterChunk(root, roster, 0, null), root)), root);
  // The owner is skipped, having sent a photo with the plan. Each contribution is made from the
  // thread as the previous one left it.
  for (const member of who.slice(1)) say(member, createChallengeContribution(now(), member, 'Вот!'), root, true);
  if (isFinished) {
    // The snapshot lists the contributions made so far and has to be written before the finish,
    // which refers to it.
    const steps = now().contributions.map(({ entry }) => entryRef(entry));
    const snapshot = say(owner, challengeSnapshotChunk(now(), owner, steps, 0, null), root);
    say(owner, createChallengeFinish(now(), owner, snapshot), root);
  }
  return entries;
}

async function readPhoto(meta: Attachment) {
  const response = await fetch(addressOf(Number.parseInt(meta.digest, 16)));
  return { meta, bytes: new Uint8Array(await response.arrayBuffer()) };
}

function chatOf(entries: readonly ToolEntry[]): OpenChat {
  // A message itself tells only `me` or `peer`, so the real author is kept by message id.
  const authors = new Map(entries.map(({ message, author }) => [message.id, author]));
  return {
    target: `group:${groupId}`,
    contextKey: groupId,
    publicKey: anna,
    summary: { id: groupId, members: people },
    messages: entries.map(({ message }) => message),
    // An id from outside this chat has no author and gives `undefined`.
    authorOf: ({ id }: { id: string }) => authors.get(id),
    markRead: async () => {},
    attachmentData: ({ attachment }: ChatMessage) => readPhoto(attachment!),
  } as unknown as OpenChat;
}

/**
 * Laid over the session's saved state, so a page neither waits for a stored draft nor shows one.
 */
const saved = { isLoading: false, draft: undefined, started: undefined, isUnreadable: false };
const nothing = async () => {};

const groups = ['Семья', 'Соседи по даче'].map(
  (name, place): TogetherSource => ({
    id: `group:${place}`,
    name,
    chat: { ...chatOf([]), target: `group:${place}` } as OpenChat,
    participants: people,
    writable: true,
  }),
);

type PageProps = {
  page: ChallengePageName;
  entries?: readonly ToolEntry[];
  more?: (session: ChallengeSession) => Partial<ChallengeSession>;
  /** The own step. */
  medium?: Medium | undefined;
};

/** Always the same one: another list is another chat, which reads its draft anew. */
const noEntries: readonly ToolEntry[] = [];

function Page({ page, entries = noEntries, more, medium }: PageProps) {
  // Kept while the entries stay the same: the arrival of the medium draws the page again and must
  // not hand the session a new chat.
  const chat = useMemo(() => chatOf(entries), [entries]);
  // The first entry of a played challenge is its plan, so its reference opens that thread. Without
  // entries there is no root.
  const session = useChallengeSession({
    chat,
    name: 'Дача',
    participants: people,
    initialRoot: entries[0] && entryRef(entries[0]),
    authorName: () => 'Дина',
    onClose: () => {},
  });
  const draft = { ...session.draft, saved: { ...session.draft.saved, ...saved } };
  // Later parts win: the session, then the page and the samples, then whatever `more` returns.
  // Only `more` is given the draft with the medium in it, so a row without it keeps the session's
  // own first photo.
  const shown: ChallengeSession = {
    ...session,
    page,
    draft,
    destination: { ...session.destination, targetsFrom: () => groups, targetId: 'group:1' },
    ...more?.({ ...session, draft: { ...draft, media: { ...draft.media, first: medium } } }),
  };
  return (
    <ActivityScreen service="challenge" mediaViewer={isViewer(page)} onBack={() => {}}>
      <ChallengePageOf session={shown} />
    </ActivityScreen>
  );
}

/** With a challenge that is being made. */
const filled = ({ draft }: ChallengeSession, more: Partial<ChallengeForm> = {}, hasPhoto = true) => ({
  isCreating: true,
  draft: {
    ...draft,
    form: { ...draft.form, title, description, people: people.map(({ publicKey }) => publicKey), ...more },
    media: hasPhoto ? draft.media : { ...draft.media, first: undefined },
  },
});

/**
 * Built in this order, the four take messages 1–4, 5–9, 10–16 and 17. Anna is the viewer: here
 * Boris owns the challenge and Vera has answered, while Anna has not.
 */
const running = play([boris, vera]);
const answered = play([anna, boris, vera]);
const finished = play([boris, anna, vera], { isFinished: true });
const begun = play([anna], { isLaunched: false });

/**
 * A list row sets `thread` to `undefined` to drop the thread that its first entry opened. The
 * `first` row passes `false` for the photo, to show the page before one is chosen.
 */
const pages: readonly PageProps[] = [
  { page: 'list' },
  { page: 'list', entries: [...running, ...finished], more: () => ({ thread: undefined }) },
  {
    page: 'list',
    entries: begun,
    // Gives the list both kinds of unfinished work: a draft with nothing but a title, and a
    // challenge with a plan but no launch.
    more: ({ index, draft }) => ({
      thread: undefined,
      draft: {
        ...draft,
        saved: {
          ...draft.saved,
          draft: { plan: { title } } as ChallengeDraft,
          started: index.threads.values().next().value,
        },
      },
    }),
  },
  { page: 'config', more: session => filled(session) },
  { page: 'rule', more: session => filled(session) },
  { page: 'order', more: session => filled(session, { people: [anna, vera] }) },
  { page: 'first', more: session => filled(session, {}, false) },
  { page: 'source', entries: running },
  { page: 'preview', more: session => filled(session) },
  { page: 'retry', more: session => ({ ...filled(session), work: { ...session.work, error: 'Нет соединения' } }) },
  {
    page: 'transfer',
    // The source stands for a challenge taken over from elsewhere, with its author's name and
    // title.
    more: session => filled(session, { source: { authorName: 'Вера', title } }),
  },
  { page: 'thread', entries: running },
  { page: 'thread', entries: answered },
  { page: 'thread', entries: begun },
  { page: 'details', entries: answered },
  { page: 'viewer', entries: running },
  { page: 'finish', entries: answered },
  { page: 'thread', entries: finished },
  { page: 'select', entries: finished },
  { page: 'groups', entries: finished },
];

function Pages() {
  const [medium, setMedium] = useState<Medium>();
  // One photo is read once and shared by all pages. Until it is ready they are drawn without a
  // medium.
  useEffect(() => {
    void readPhoto(photo(1)).then(keepMedium).then(setMedium);
  }, []);
  return (
    <View style={{ gap: 16 }}>
      <ActivityThemeChoices service="challenge" />
      <View style={{ height: 860 }}>
        <ActivityScreen service="challenge" onBack={() => {}}>
          <ChallengeLobby
            choices={groups}
            selectedIds={['group:1']}
            onSelect={nothing}
            onOpen={nothing}
            busy={false}
            error=""
            canOpen
          />
        </ActivityScreen>
      </View>
      {pages.map((page, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they stay in their places
        <View key={place} style={{ height: 860 }}>
          <Page {...page} medium={medium} />
        </View>
      ))}
    </View>
  );
}

export const entry: GalleryEntry = { title: 'A challenge: every page in the chosen look', draw: () => <Pages /> };
