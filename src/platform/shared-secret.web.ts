import { x25519 } from '@noble/curves/ed25519.js';

export const sharedSecret = x25519.getSharedSecret;
