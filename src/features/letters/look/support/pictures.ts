import { isOneOf } from '@/basics/record-checks';
import { artwork } from '@/platform/artwork';
import { envelopeStyles } from '../envelope-styles';

export type SupportStyle = (typeof envelopeStyles.support)[number];

const drawn = (name: string) => artwork(`envelope-reference/support/${name}`);

const pictures = (id: SupportStyle) => ({
  /** In the list: a letter that is closed, opened or half written. */
  row: drawn(`${id}-row`),
  openRow: drawn(`${id}-row-open`),
  draftRow: drawn(id === 's3' ? 's3-row' : `${id}-row-draft`),
  /** The place without letters. */
  empty: drawn(`${id}-empty`),
  /** A letter that can't be opened for want of a connection. */
  offline: drawn(`${id}-offline`),
  mast: drawn(`${id}-mast`),
  cover: drawn(`${id}-cover`),
  /** A tile of paper. */
  stock: drawn(`${id}-stock`),
  /** The upper and the lower edge of an open letter. */
  head: drawn(`${id}-reading-head`),
  foot: drawn(`${id}-reading-foot`),
});

/** What the pages of letters that help later are drawn with. `selected…` is for the chosen filter. */
const references = {
  s1: { selectedFill: '#455e87', selectedInk: '#fff9ec', ...pictures('s1') },
  s2: { selectedFill: '#f3e4cb', selectedInk: '#211d1a', ...pictures('s2') },
  s3: { selectedFill: '#592b3c', selectedInk: '#fff9ec', ...pictures('s3') },
  s4: { selectedFill: '#d7b4af', selectedInk: '#211d1a', ...pictures('s4') },
};

/** The first style for whatever names none. */
export const supportStyle = (id: string): SupportStyle => (isOneOf(id, envelopeStyles.support) ? id : 's1');

export const supportReference = (id: string) => references[supportStyle(id)];

/** The stamp and the edge of the style `s1`. */
export const postalStamp = drawn('s1-stamp');
export const airMailEdge = drawn('s1-airmail');

/** The cover of `s3` on a shelf. */
export const coverInWindow = drawn('s3-window');

/** The font of titles on postal paper. */
export const bookFace = 'serif';
