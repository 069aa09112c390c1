/** How voice messages are recorded, whatever the device. */
export const VOICE_FORMAT = { channels: 1, bitsPerSecond: 32_000, samplesPerSecond: 44_100 };
