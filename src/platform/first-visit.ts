/** Whether it is known without a look into the storage that nobody has been here. */
export const isFirstVisit = (): boolean => false;
