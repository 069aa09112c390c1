import { expect, test } from 'vitest';
import { type ExperimentTool, encodeExperiment } from './experiment/packet';
import { createExperiment } from './experiment/steps';
import { canForwardMessages } from './forward-rules';
import { encodeTogetherSharedCard } from './shared-cards/card-text';

const [anna, boris] = ['a'.repeat(64), 'b'.repeat(64)];
const root = { id: '1'.repeat(32), author: anna };
const people = [{ publicKey: anna }, { publicKey: boris }];

function startOf(tool: ExperimentTool) {
  return {
    id: root.id,
    text: encodeExperiment(createExperiment(tool, 'Party', '', ['Cake', 'Balloons'], people, anna)),
  };
}
const step = {
  id: '2'.repeat(32),
  text: encodeExperiment({ v: 1, kind: 'action', root, previous: null, action: 'done', index: 0, text: '' }),
};

test('what belongs to a surprise stays in its chat', () => {
  const [surprise, soup] = [startOf('surprise'), startOf('cook')];
  const among = (message: typeof surprise) => [{ message, author: anna }];
  expect([canForwardMessages([{ id: '3', text: 'Hello' }, soup]), canForwardMessages([soup, surprise])]).toEqual([
    true,
    false,
  ]);
  expect([canForwardMessages([step], among(soup)), canForwardMessages([step], among(surprise))]).toEqual([true, false]);
  // Its beginning may have been a surprise, too.
  expect(canForwardMessages([step])).toBe(false);
  expect(canForwardMessages([{ ...step, replyTo: { ...root, text: soup.text } }])).toBe(true);

  const card = { v: 1, roomId: root.id, cardId: root.id, creator: anna, root, title: 'Party' } as const;
  const cardOf = (tool: 'point' | 'surprise') => ({ id: '4', text: encodeTogetherSharedCard({ ...card, tool }) });
  expect([canForwardMessages([cardOf('point')]), canForwardMessages([cardOf('surprise')])]).toEqual([true, false]);
});
