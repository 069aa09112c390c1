/** Work that measures what was drawn: a newer request voids the one before, with all that it still waits for. */
export type LatestFrame = {
  request(work: (isCurrent: () => boolean) => void): void;
  cancel(): void;
};

export function createLatestFrame(): LatestFrame {
  let generation = 0;
  let frame: number | undefined;
  const cancel = () => {
    generation++;
    if (frame !== undefined) cancelAnimationFrame(frame);
    frame = undefined;
  };
  return {
    cancel,
    request(work) {
      cancel();
      const own = generation;
      frame = requestAnimationFrame(() => {
        frame = undefined;
        work(() => own === generation);
      });
    },
  };
}
