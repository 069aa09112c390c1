/*
 * Shows every tutorial tip as a hint card, in rows that wrap. Cards count from 1, and their
 * callbacks do nothing, so each stays on its own tip.
 */
import { View } from 'react-native';
import { tutorialTips } from '@/model/tutorial/tutorial-tips.words';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { HintCard } from '../../tutorial/hint-card';
import type { GalleryEntry } from '../entries';

/**
 * All cards get this same rectangle. Its width also sizes the cell around a card, while the cell's
 * height is set separately.
 */
const card = { x: 0, y: 0, width: uiSize(270), height: 0 };

export const entry: GalleryEntry = {
  title: 'Hints',
  draw: () => (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: 16 }}>
      {tutorialTips.map(({ id }, place) => (
        <View key={id} style={{ width: card.width, height: uiSize(174) }}>
          <HintCard
            id={id}
            card={card}
            index={place + 1}
            total={tutorialTips.length}
            isReady
            isBusy={false}
            measured={() => {}}
            next={() => {}}
          />
        </View>
      ))}
    </View>
  ),
};
