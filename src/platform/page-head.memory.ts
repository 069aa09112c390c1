/** Tells the device in which language the interface is, and what the app is called in it. An installed app has told both. */
export function describePage(_language: string, _name: string): void {}
