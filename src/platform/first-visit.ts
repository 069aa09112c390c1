/** Whether it is known without a look into the storage that nothing was ever kept here. */
export const isFirstVisit = (): boolean => false;
