/** `public/ahead.js` has looked while the scripts of the app were loading. If it comes later, the storage tells. */
const isFirst = 'firstVisit' in document.documentElement.dataset;

export const isFirstVisit = (): boolean => isFirst;
