/** `public/ahead.js` has looked while the scripts of the app were loading. An answer that comes later changes nothing. */
const isFirst = 'firstVisit' in document.documentElement.dataset;

export const isFirstVisit = (): boolean => isFirst;
