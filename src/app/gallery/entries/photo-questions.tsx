import { useState } from 'react';
import { View } from 'react-native';
import { PhotoPointLobby } from '@/features/together/photo-point/lobby/lobby';
import { PhotoPointScreen } from '@/features/together/photo-point/look/surface';
import type { TogetherSource } from '@/features/together/recipients/sources';
import { ToolLooks } from '@/features/together/tool-looks';
import type { GalleryEntry } from '../entries';

const people = ['Анна', 'Борис Константинопольский', 'Вера'].map((name, place) => sourceOf(`personal:${place}`, name));
const groups = ['Семья', 'Дача'].map((name, place) => sourceOf(`group:${place}`, name));

function sourceOf(id: string, name: string): TogetherSource {
  const chat = id.startsWith('group') ? { summary: {} } : { peer: id };
  return { id, name, chat: chat as TogetherSource['chat'], participants: [], writable: true };
}

function Lobby() {
  const [selected, select] = useState<string[]>([]);
  return (
    <PhotoPointScreen stage="lobby" title="Покажи где" onClose={() => {}}>
      <PhotoPointLobby
        title="Покажи где"
        choices={[...people, ...groups]}
        selected={selected}
        onChange={select}
        disabled={false}
        pending={false}
        error=""
        canNext={selected.length > 0}
        onNext={() => {}}
      />
    </PhotoPointScreen>
  );
}

export const entry: GalleryEntry = {
  title: 'Questions about photos: where people choose whom they ask',
  draw: () => (
    <View style={{ gap: 16 }}>
      <ToolLooks />
      <View style={{ height: 860 }}>
        <Lobby />
      </View>
    </View>
  ),
};
