import { Fragment, type ReactNode } from 'react';

/** The order of a letter: what goes with it, its words, and then what was recorded for it. */
export function renderEnvelopeContents<Item extends { kind: string; duration?: number }>(
  items: readonly Item[],
  caption: ReactNode,
  render: (item: Item, index: number) => ReactNode,
): ReactNode {
  const isRecording = ({ kind, duration }: Item) => kind === 'audio' && duration !== undefined;
  const draw = (areRecordings: boolean) =>
    items.map(
      (item, index) =>
        isRecording(item) === areRecordings && (
          // biome-ignore lint/suspicious/noArrayIndexKey: its place names a medium for as long as the letter exists
          <Fragment key={index}>{render(item, index)}</Fragment>
        ),
    );
  return (
    <>
      {draw(false)}
      {caption}
      {draw(true)}
    </>
  );
}
