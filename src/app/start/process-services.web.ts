/** A browser does nothing for the app while it isn't open: the services come with the whole app. */
export function provideProcessServices(): void {}
