import type { DocumentWay } from './document-way';

const findWay = (): DocumentWay => {
  if (/android/i.test(navigator.userAgent)) return 'share';
  // Safari, and every browser of an iPhone: what isn't asked for can't be chosen there.
  return navigator.vendor.startsWith('Apple') ? 'none' : 'all-files';
};

export const documentWay = findWay();
