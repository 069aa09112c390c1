export { xsalsa20poly1305 as secretBox } from '@noble/ciphers/salsa.js';
