/*
 * Draws the chat card for one packet: either the start of something people do together, or a
 * single action in it. The kind of packet decides the headline and whether items or a said text
 * follow, while the tool decides the name, the picture and the type size. The finished content is
 * then put into a plain view, or into a button when the caller passes a way to open it. The
 * context tells whether opening is possible right now, and the button is faded when it isn't.
 */
import { useContext } from 'react';
import { Pressable, type PressableProps, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ExperimentAction, ExperimentPacket, ExperimentTool } from '@/model/activities/experiment/packet';
import { CanOpenTools } from '@/screens/message/bubble/tool-message';
import { WrappingRow } from '@/ui/kit/light/wrapping-row';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import { TogetherWarmArt } from '../../tools/warm-art';

/**
 * The type asks for an entry for each tool, so a new one doesn't compile until it has a title. The
 * texts are keys for t, which translates them when the card is drawn.
 */
const titles: { readonly [tool in ExperimentTool]: string } = {
  things: 'Вещи говорят',
  surprise: 'Сговорились',
  help: 'Наши помогут',
  worlds: 'Два мира',
  planb: 'Карманный план Б',
  cook: 'Готовим рядом',
};

/**
 * Several actions share a text on purpose of the reader: done and check both say "Готово", add and
 * note both say "Добавить записку". So a headline doesn't identify the action.
 */
const actions: { readonly [action in ExperimentAction['action']]: string } = {
  volunteer: 'Я помогу',
  withdraw: 'Сейчас не смогу',
  resolve: 'Решение найдено',
  contribute: 'Добавить своё открытие',
  claim: 'Беру на себя',
  release: 'Освободить роль',
  done: 'Готово',
  check: 'Готово',
  uncheck: 'Шаг назад',
  step: 'Путь',
  question: 'Вопрос к рецепту…',
  add: 'Добавить записку',
  note: 'Добавить записку',
};

/**
 * Five items give three chips and "+2". The chip colours are picked by place from a list of
 * exactly three, so a higher limit needs more colours there, or the later chips get no background.
 */
const MOST_ITEMS = 3;
/**
 * Serves both as the gap of the row and as the margin below each chip and the counter.
 */
const GAP = uiSize(6);

type ExperimentMessageProps = {
  packet: ExperimentPacket;
  tool: ExperimentTool | undefined;
  /** How it takes a press; without it the card is only there to be read. */
  opening: PressableProps | undefined;
};

/** Something that people do together, and what somebody did there. */
export function TogetherExperimentMessage({ packet, tool, opening }: ExperimentMessageProps) {
  // Read before the early return below, although only the button uses it: a hook has to run on
  // each render, also when opening comes or goes.
  const canOpen = useContext(CanOpenTools);
  const { ink, muted, accent, honey, mint, rose } = warmTogetherPalette();
  // An action can arrive without a known tool. It then gets this general name, and the picture of
  // things.
  const name = t(tool ? titles[tool] : 'Действие вместе');
  // These texts stand in drawings, where a larger type finds no room.
  const text = { matchIos: tool === 'surprise' };
  // Only a start has items. For an action the list is empty, which leaves out the whole row of
  // chips.
  const items = packet.kind === 'start' ? packet.items : [];
  // A start shows its own title, an action the text for what was done. A step adds its number, as
  // in "Путь · 2", with 0 when the packet has none.
  const headline =
    packet.kind === 'start'
      ? packet.title
      : packet.action === 'step'
        ? `${t(actions.step)} · ${packet.index ?? 0}`
        : t(actions[packet.action]);
  // Built once, so that the card looks the same whether or not it can be pressed.
  const content = (
    <>
      <View style={styles.head}>
        <TogetherWarmArt kind={tool ?? 'things'} size={61} />
        <View style={styles.words}>
          <SectionText {...text} style={[styles.over, { color: muted }]}>{`${t('ТЕСТ')} · RIVU`}</SectionText>
          <SectionText {...text} style={[styles.name, { color: ink }]}>
            {name}
          </SectionText>
        </View>
      </View>
      <SectionText {...text} style={[styles.headline, { color: ink }]}>
        {headline}
      </SectionText>
      {items.length > 0 && (
        <WrappingRow gap={GAP} style={styles.items}>
          {items.slice(0, MOST_ITEMS).map((item, place) => (
            <View key={item} style={[styles.item, { backgroundColor: [honey, mint, rose][place] }]}>
              <SectionText {...text} numberOfLines={2} style={[styles.itemText, { color: ink }]}>
                {item}
              </SectionText>
            </View>
          ))}
          {items.length > MOST_ITEMS && (
            <SectionText {...text} style={[styles.itemText, styles.more, { color: muted }]}>
              {`+${items.length - MOST_ITEMS}`}
            </SectionText>
          )}
        </WrappingRow>
      )}
      {packet.kind === 'action' && packet.text !== '' && (
        <SectionText {...text} numberOfLines={3} style={[styles.said, { color: muted }]}>
          {packet.text}
        </SectionText>
      )}
      {opening && (
        <SectionText {...text} style={[styles.open, { color: accent }]}>
          {`${t('Открыть')} ↗`}
        </SectionText>
      )}
    </>
  );
  const card = { testID: 'together-experiment-message', style: styles.card };
  if (!opening) {
    return (
      <View {...card} accessibilityLabel={name}>
        {content}
      </View>
    );
  }
  // The order of the props matters: what stands after opening wins over it, so role, label and
  // style are set here whatever the caller passes. The style also replaces the one from card, and
  // therefore names styles.card again.
  return (
    <Pressable
      {...card}
      {...opening}
      accessibilityRole="button"
      accessibilityLabel={`${name} · ${t('Открыть')}`}
      aria-disabled={!canOpen}
      style={[styles.card, !canOpen && styles.faded]}
    >
      {content}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  card: { maxWidth: '100%', minWidth: uiSize(200), minHeight: 44, gap: uiSize(7) },
  faded: { opacity: 0.5 },
  head: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  words: { flexShrink: 1 },
  over: { fontSize: uiSize(10), letterSpacing: 1 },
  name: { fontSize: uiSize(17), lineHeight: uiSize(22), fontWeight: '700' },
  headline: { fontSize: uiSize(16), lineHeight: uiSize(23), fontWeight: '600' },
  items: { alignItems: 'center' },
  item: {
    maxWidth: '100%',
    marginBottom: GAP,
    paddingHorizontal: uiSize(9),
    paddingVertical: uiSize(5),
    borderRadius: uiSize(11),
  },
  more: { marginBottom: GAP },
  itemText: { fontSize: uiSize(12), lineHeight: uiSize(17) },
  said: { fontSize: uiSize(14), lineHeight: uiSize(20) },
  open: { alignSelf: 'flex-end', fontSize: uiSize(12), fontWeight: '600' },
});
