export async function restartApp(_reason: string): Promise<void> {}
