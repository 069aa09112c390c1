/** The owner of a test's phone chooses none. */
export const chooseFolder = async () => null;
