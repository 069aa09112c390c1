import { raceAbort, throwIfAborted } from '@/basics/abort';

export type TextLine = {
  text: string;
  /** From 0 to 1. */
  confidence: number;
  /** In pixels of the picture. */
  box: { x0: number; y0: number; x1: number; y1: number };
};

/** The app's own server has the engine and what it has learned: nobody else hears that a photo is being read. */
const FOLDER = '/text-recognition';
const CANCELED = 'The recognition was canceled';

/** Reads Russian and English on a picture. All of it happens in the browser. */
export async function recognizeLines(picture: Blob, signal: AbortSignal): Promise<TextLine[]> {
  const { createWorker, OEM, PSM } = await import('tesseract.js');
  throwIfAborted(signal, CANCELED);
  let fail = (_reason: unknown) => {};
  const failure = new Promise<never>((_resolve, reject) => {
    fail = reason => reject(new Error(`The text could not be read: ${reason}`));
  });
  const starting = createWorker(['rus', 'eng'], OEM.LSTM_ONLY, {
    workerPath: `${FOLDER}/worker.js`,
    corePath: `${FOLDER}/engine.js`,
    langPath: FOLDER,
    workerBlobURL: false,
    cacheMethod: 'none',
    // An engine that can't load what it has learned tells it here only: its start never settles.
    errorHandler: fail,
  });
  starting.catch(fail);
  const read = async () => {
    const worker = await starting;
    // Without a resolution the engine guesses one, and says so as an error.
    await worker.setParameters({ tessedit_pageseg_mode: PSM.AUTO, user_defined_dpi: '300' });
    return await worker.recognize(picture, {}, { text: false, blocks: true });
  };
  try {
    const { data } = await raceAbort(Promise.race([failure, read()]), signal, CANCELED);
    const lines = (data.blocks ?? []).flatMap(({ paragraphs }) => paragraphs.flatMap(paragraph => paragraph.lines));
    return lines
      .map(({ text, confidence, bbox }) => ({ text: text.trim(), confidence: confidence / 100, box: bbox }))
      .filter(({ text }) => text !== '');
  } finally {
    // It holds a hundred megabytes. A recognition under way ends with it, and never settles.
    void starting.then(
      worker => worker.terminate(),
      () => {},
    );
  }
}
