/** A test has its device for a while already. */
export const isFirstVisit = (): boolean => false;
