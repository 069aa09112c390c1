import { getRandomValues } from 'expo-crypto';

// Must load before any other module of the app: cipher libraries look for the random source of the web standard,
// which this platform lacks.
if (!globalThis.crypto) Object.defineProperty(globalThis, 'crypto', { value: {}, configurable: true, writable: true });
if (!globalThis.crypto.getRandomValues) {
  Object.defineProperty(globalThis.crypto, 'getRandomValues', { value: getRandomValues, configurable: true });
}
