import { type ReactNode, useEffect, useState } from 'react';
import { View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { Attachment } from '@/core/formats/attachment';
import { PhotoPointActivity } from '@/features/together/photo-point/activity';
import { DraftPage } from '@/features/together/photo-point/draft/draft-sheet';
import { useDraft } from '@/features/together/photo-point/draft/use-draft';
import { PhotoPointForward } from '@/features/together/photo-point/forward';
import { PhotoPointLobby } from '@/features/together/photo-point/lobby/lobby';
import { PhotoPointScreen } from '@/features/together/photo-point/look/surface';
import { PhotoPointMessage } from '@/features/together/photo-point/message-card';
import { PhotoPointSheet } from '@/features/together/photo-point/thread/thread-sheet';
import { photoPointCard } from '@/features/together/photo-point/thread-card';
import type { TogetherSource } from '@/features/together/recipients/sources';
import { ToolLooks } from '@/features/together/tool-looks';
import type { ToolEntry } from '@/model/activities/packet-text';
import { anna, boris, createPhotoChat, start, vera } from '@/model/activities/photo-point/chat.fixture';
import { photoPointPresentation } from '@/model/activities/photo-point/presentation';
import { artwork } from '@/platform/artwork';
import { files } from '@/platform/files';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { ToolHostContext, ToolLayers, useToolHost } from '@/ui/kit/windows/tool-host';
import type { GalleryEntry } from '../entries';

const names = ['Анна', 'Борис Константинопольский', 'Вера'];
const people = [anna, boris, vera].map((publicKey, place) => ({ publicKey, name: names[place]! }));
const nameOf = (key: string) => people.find(({ publicKey }) => publicKey === key)?.name ?? '';
const nothing = () => {};

const sources = ['Анна', 'Борис Константинопольский', 'Вера', 'Семья', 'Дача'].map((name, place): TogetherSource => {
  const chat = place < people.length ? { peer: people[place]!.publicKey } : { summary: {} };
  return { id: `chat:${place}`, name, chat: chat as TogetherSource['chat'], participants: people, writable: true };
});

async function sample(): Promise<Uint8Array> {
  const { uri } = artwork('photo-point-reference/workshop-sample') as unknown as { uri: string };
  return new Uint8Array(await (await fetch(uri)).arrayBuffer());
}

const attachmentData = async ({ attachment }: { attachment: Attachment }) => ({
  meta: attachment,
  bytes: await sample(),
});

async function samplePhoto(name: string): Promise<string> {
  const url = `${files.cache}gallery-${name}.png`;
  await files.write(url, await sample());
  return url;
}

function chatOf(publicKey: string, entries: readonly ToolEntry[]): OpenChat {
  const authors = new Map(entries.map(({ message, author }) => [message.id, author]));
  return {
    publicKey,
    contextKey: '',
    messages: entries.map(({ message }) => message),
    authorOf: ({ id }: { id: string }) => authors.get(id),
    markRead: async () => {},
    attachmentData,
  } as unknown as OpenChat;
}

const threadOf = (entries: readonly ToolEntry[]) => [...photoPointPresentation(entries).roots.values()][0]!;

type Story = (chat: ReturnType<typeof createPhotoChat>, root: ToolEntry) => void;

function told(story: Story): readonly ToolEntry[] {
  const chat = createPhotoChat();
  story(chat, chat.root(anna, 'Связка от сарая'));
  return chat.entries;
}

const there = { x: 0.7, y: 0.3 };
const asked = told(() => {});
const answered = told((chat, root) => {
  chat.comment(boris, root);
  chat.comment(vera, root);
});
const discussed = told((chat, root) => {
  chat.comment(boris, chat.ask(boris, root, there));
  chat.comment(anna, root);
});
const compared = told((chat, root) => {
  chat.compare(anna, root);
  chat.ask(anna, root, { ...there, photo: 1 });
});
const agreed = told((chat, root) => {
  chat.ask(boris, root, there);
  chat.decide(boris, 'agree', root, root, start);
});
const finished = told((chat, root) => {
  chat.comment(boris, root);
  chat.decide(anna, 'finish', root, root, start);
});

/** What opens a window of its own, in a place on the page. */
function Framed({ children }: { children: ReactNode }) {
  const { tools, host } = useToolHost();
  return (
    <ToolHostContext.Provider value={host}>
      {children}
      <View style={{ height: 860, overflow: 'hidden' }}>
        <ToolLayers tools={tools} />
      </View>
    </ToolHostContext.Provider>
  );
}

function Thread({ viewer, entries }: { viewer: string; entries: readonly ToolEntry[] }) {
  const [chat] = useState(() => chatOf(viewer, entries));
  const [thread] = useState(() => threadOf(entries));
  return (
    <PhotoPointSheet
      chat={chat}
      thread={thread}
      company={{ people, nameOf }}
      onReadEntries={nothing}
      onForwardPhoto={nothing}
      onNew={nothing}
      onClose={nothing}
    />
  );
}

/** Without a photo people choose from where one comes. */
function Draft({ photos: wanted }: { photos: readonly string[] }) {
  const own = useDraft(draftChat, nothing, nothing);
  const [point, place] = useState<typeof own.point>();
  const [ready, setReady] = useState<readonly string[]>([]);
  useEffect(() => void Promise.all(wanted.map(samplePhoto)).then(setReady), [wanted]);
  if (ready.length < wanted.length) return null;
  const photos = ready.map(url => ({ url, ratio: 1.23, meta: { name: 'photo.png' } })) as unknown as typeof own.photos;
  const editing = { ...own, page: 'photo' as const, photos, ready, isReady: true, point, place };
  return <DraftPage draft={wanted.length ? editing : own} recipientName="Семья" entries={asked} onExisting={nothing} />;
}

function Lobby() {
  const [selected, select] = useState<string[]>([]);
  return (
    <PhotoPointScreen stage="lobby" title="Покажи где" onClose={nothing}>
      <PhotoPointLobby
        title="Покажи где"
        choices={sources}
        selected={selected}
        onChange={select}
        disabled={false}
        pending={false}
        error=""
        canNext={selected.length > 0}
        onNext={nothing}
      />
    </PhotoPointScreen>
  );
}

const contacts = people.map(({ publicKey, name }) => {
  const conversation = { ...chatOf(anna, []), target: `personal:${publicKey}`, peer: publicKey };
  return [publicKey, { contact: { publicKey, name }, conversation, initialized: true }] as const;
});
const hub = {
  publicKey: anna,
  blocked: new Set(),
  calls: {},
  dialogs: new Map(contacts),
} as unknown as Messenger;
const messenger = createMessengerSource({ hub });

const none: string[] = [];
const one = ['only'];
const two = ['first', 'second'];
const draftChat = chatOf(anna, []);
const askedChat = chatOf(anna, asked);

const drawPages = (): readonly ReactNode[] => [
  <Draft key="source" photos={none} />,
  <Draft key="photo" photos={one} />,
  <Draft key="photos" photos={two} />,
  <Thread key="invited" viewer={boris} entries={asked} />,
  <Thread key="own" viewer={anna} entries={asked} />,
  <Thread key="answered" viewer={boris} entries={answered} />,
  <Thread key="discussed" viewer={anna} entries={discussed} />,
  <Thread key="compared" viewer={anna} entries={compared} />,
  <Thread key="agreed" viewer={boris} entries={agreed} />,
  <Thread key="finished" viewer={boris} entries={finished} />,
  <Thread key="outcome" viewer={anna} entries={finished} />,
  <PhotoPointForward key="forward" entry={asked[0]!} source={askedChat} onClose={nothing} />,
];

function Pages() {
  return (
    <View style={{ gap: 16 }}>
      <ToolLooks />
      {Object.entries({ answered, finished }).map(([name, entries]) => (
        <PhotoPointMessage key={name} card={photoPointCard(threadOf(entries), 1, nameOf)} onPress={nothing} />
      ))}
      <PhotoPointActivity items={[{ entry: asked[0]!, topic: () => 'Связка от сарая', unread: 2 }]} onOpen={nothing} />
      <View style={{ height: 860 }}>
        <Lobby />
      </View>
      <MessengerProvider value={messenger}>
        {drawPages().map((page, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they stay in their places
          <Framed key={place}>{page}</Framed>
        ))}
      </MessengerProvider>
    </View>
  );
}

export const entry: GalleryEntry = {
  title: 'Questions about photos: every page in the chosen look',
  draw: () => <Pages />,
};
