import { type ReactNode, useState } from 'react';
import { View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { ActivityScreen } from '@/features/together/frame/activity-screen';
import { ActivityThemeChoices } from '@/features/together/frame/theme-choices';
import type { TogetherSource } from '@/features/together/recipients/sources';
import { Board, CompleteBoard } from '@/features/together/surprise/board/board';
import type { EventView } from '@/features/together/surprise/board/board-page';
import { Contest } from '@/features/together/surprise/board/contest';
import { EventForm } from '@/features/together/surprise/board/event-form';
import { ExampleTasks } from '@/features/together/surprise/board/example-tasks';
import { OwnTask } from '@/features/together/surprise/board/own-task';
import { StoppedEvent } from '@/features/together/surprise/board/stopped-event';
import { TogetherPlayMessage } from '@/features/together/surprise/cards/play-message';
import { HideEvent } from '@/features/together/surprise/hide-event';
import { ChooseAudience } from '@/features/together/surprise/lobby/audience';
import { EventsPage, ReviewPage } from '@/features/together/surprise/lobby/events';
import { ChoosePeople } from '@/features/together/surprise/lobby/people';
import { RolesHistory } from '@/features/together/surprise/roles-history';
import { useExperiment } from '@/features/together/surprise/use-experiment';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { advanceExperiment, createExperiment } from '@/model/activities/experiment/steps';
import { surpriseSummary } from '@/model/activities/experiment/surprise';
import { buildExperimentIndex } from '@/model/activities/experiment/threads';
import { entryRef, type ToolEntry } from '@/model/activities/packet-text';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { artwork } from '@/platform/artwork';
import type { GalleryEntry } from '../entries';

const [anna, boris, vera] = ['a', 'b', 'c'].map(letter => letter.repeat(64)) as [string, string, string];
const people = [
  { publicKey: anna, name: 'Анна' },
  { publicKey: boris, name: 'Борис Константинов' },
  { publicKey: vera, name: 'Вера' },
];
const tasks = ['Принести чай', 'Взять плед', 'Нарезать фрукты', 'Позвать соседей с верхнего этажа'];

const nothing = () => {};

let played = 0;

/** An event of which each task was taken by these people. */
function play(...claims: readonly (readonly string[])[]): readonly ToolEntry[] {
  const entries: ToolEntry[] = [];
  const say = (author: string, text: string, options?: MessageOptions) => {
    const id = (++played).toString(16).padStart(32, '0');
    const message: ChatMessage = {
      id,
      from: 'peer',
      text,
      status: 'delivered',
      time: 1e12 + entries.length,
      ...options,
    };
    entries.push({ author, message });
  };
  say(
    boris,
    encodeExperiment(createExperiment('surprise', 'Пикник у реки', 'В субботу в полдень', tasks, people, boris)),
  );
  claims.forEach((who, index) => {
    for (const author of who) {
      const thread = [...buildExperimentIndex(entries, people).threads.values()][0]!;
      const { packet, options } = advanceExperiment(thread, author, { action: 'claim', index });
      say(author, encodeExperiment(packet), options);
    }
  });
  return entries;
}

const begun = play([anna], [boris]);
const blanket = play([boris], [anna]);
const contested = play([anna, vera], [boris]);
const finished = play([anna], [boris], [vera], [anna]);

type PageProps = {
  entries?: readonly ToolEntry[];
  members?: typeof people;
  isUnfolded?: boolean;
  draw: (view: EventView) => ReactNode;
};

function Page({ entries = [], members = people, isUnfolded = false, draw }: PageProps) {
  const [unfolded, setUnfolded] = useState({ members: isUnfolded, add: isUnfolded, comment: isUnfolded });
  const event = useExperiment({
    tool: 'surprise',
    chat: { publicKey: anna, messages: [], contextKey: '', markRead: async () => {} } as unknown as OpenChat,
    room: 'Дача',
    people: members,
    index: buildExperimentIndex(entries, members),
    root: entries[0] && entryRef(entries[0]),
    send: async () => '',
    isBusy: false,
    run: async () => {},
  });
  return draw({
    event,
    unfolded,
    toggle: part => setUnfolded({ ...unfolded, [part]: !unfolded[part] }),
    go: nothing,
    close: nothing,
    discuss: nothing,
  });
}

const stepOf = ({ event }: EventView, index: number) => event.thread!.steps[index]!;

const { uri: photo } = artwork('photo-point-reference/workshop-sample') as unknown as { uri: string };

const group = (id: string, name: string, summary: { photo?: string } = {}): TogetherSource => ({
  id,
  name,
  chat: { target: id, summary, messages: [] } as unknown as OpenChat,
  participants: people,
  writable: true,
});
const contact = (place: number): TogetherSource => ({
  id: `personal:${place}`,
  name: people[place]!.name,
  chat: { target: `personal:${place}`, peer: people[place]!.publicKey } as unknown as OpenChat,
  participants: [people[0]!, people[place]!],
  writable: true,
});

const choices = [
  group('group:1', 'Семья'),
  group('group:2', 'Соседи по даче', { photo }),
  group('group:3', 'Шахматы'),
  contact(1),
  contact(2),
];

const past = [begun, finished].map(entries => {
  const thread = [...buildExperimentIndex(entries, people).threads.values()][0]!;
  return { chat: { publicKey: anna, contextKey: '' } as unknown as OpenChat, room: 'Дача', thread };
});

function Lobby({ draw: Draw, chosen = 'group:1' }: { draw: typeof ChooseAudience; chosen?: string }) {
  const [selected, select] = useState<readonly string[]>([chosen]);
  return (
    <Draw
      choices={choices}
      selectedIds={selected}
      onSelect={select}
      onOpen={nothing}
      go={nothing}
      busy={false}
      error=""
      canOpen
      history={<RolesHistory events={past} disabled={false} onOpen={nothing} />}
    />
  );
}

/** Made anew each time: what stays the same keeps its language. */
const pages = (): readonly ReactNode[] => [
  <Lobby key="audience" draw={ChooseAudience} />,
  <Lobby key="audience of people" draw={ChooseAudience} chosen="personal:1" />,
  <Lobby key="people" draw={ChoosePeople} />,
  <Lobby key="review" draw={ReviewPage} />,
  <Lobby key="events" draw={EventsPage} />,
  <HideEvent
    key="hide"
    event={past[1]!}
    events={past}
    disabled={false}
    onHidden={nothing}
    onClose={nothing}
    onError={nothing}
  />,
  <Page key="form" draw={view => <EventForm {...view} />} />,
  <Page key="form with a note" isUnfolded draw={view => <EventForm {...view} />} />,
  <Page key="example" draw={view => <ExampleTasks {...view} />} />,
  <Page key="board" entries={begun} draw={view => <Board {...view} />} />,
  <Page key="members" entries={begun} isUnfolded draw={view => <Board {...view} />} />,
  <Page key="contest" entries={contested} draw={view => <Board {...view} />} />,
  <Page key="mine" entries={begun} draw={view => <OwnTask {...view} step={stepOf(view, 0)} isReleasing={false} />} />,
  <Page
    key="blanket"
    entries={blanket}
    draw={view => <OwnTask {...view} step={stepOf(view, 1)} isReleasing={false} />}
  />,
  <Page key="release" entries={begun} draw={view => <OwnTask {...view} step={stepOf(view, 0)} isReleasing />} />,
  <Page key="conflict" entries={contested} draw={view => <Contest {...view} step={stepOf(view, 0)} />} />,
  <Page key="complete" entries={finished} draw={view => <CompleteBoard {...view} />} />,
  <Page key="info" entries={begun} members={people.slice(1)} draw={view => <StoppedEvent {...view} />} />,
];

function Card({ entries }: { entries: readonly ToolEntry[] }) {
  const thread = [...buildExperimentIndex(entries, people).threads.values()][0]!;
  return (
    <TogetherPlayMessage
      entry={entries[0]!}
      organizerName="Борис"
      surpriseSummary={surpriseSummary(thread, 2, anna)}
      onOpen={nothing}
    />
  );
}

function Pages() {
  return (
    <View style={{ gap: 16 }}>
      <ActivityThemeChoices service="surprise" />
      <Card entries={begun} />
      {pages().map((page, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they stay in their places
        <View key={place} style={{ height: 800 }}>
          <ActivityScreen service="surprise" onBack={nothing}>
            {page}
          </ActivityScreen>
        </View>
      ))}
    </View>
  );
}

export const entry: GalleryEntry = { title: 'A surprise: every page in the chosen look', draw: () => <Pages /> };
