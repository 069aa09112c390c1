import { throwIfAborted } from '@/basics/abort';

export type TextLine = {
  text: string;
  /** From 0 to 100. */
  confidence: number;
  /** In pixels of the picture. */
  box: { x0: number; y0: number; x1: number; y1: number };
};

/** The app's own server has the engine and what it has learned: nothing is fetched from anywhere else. */
const FOLDER = '/text-recognition';

/** Reads Russian and English on a picture. All of it happens in the browser. */
export async function recognizeLines(picture: Blob, signal: AbortSignal): Promise<TextLine[]> {
  const { createWorker, OEM, PSM } = await import('tesseract.js');
  const worker = await createWorker(['rus', 'eng'], OEM.LSTM_ONLY, {
    workerPath: `${FOLDER}/worker.js`,
    corePath: `${FOLDER}/engine.js`,
    langPath: FOLDER,
    workerBlobURL: false,
    cacheMethod: 'none',
  });
  // A running recognition never settles once its worker has ended.
  const end = () => void worker.terminate();
  signal.addEventListener('abort', end);
  try {
    throwIfAborted(signal, 'The recognition was canceled');
    // Without a resolution the engine guesses one, and says so as an error.
    await worker.setParameters({ tessedit_pageseg_mode: PSM.AUTO, user_defined_dpi: '300' });
    const { data } = await worker.recognize(picture, {}, { text: false, blocks: true });
    const lines = (data.blocks ?? []).flatMap(({ paragraphs }) => paragraphs.flatMap(paragraph => paragraph.lines));
    return lines
      .map(({ text, confidence, bbox }) => ({ text: text.trim(), confidence, box: bbox }))
      .filter(({ text }) => text !== '');
  } finally {
    signal.removeEventListener('abort', end);
    end();
  }
}
