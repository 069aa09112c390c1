/** What the phone's engine has besides the language itself: all else that Node adds is taken away. */
const IN_THE_ENGINE = new Set(
  `AggregateError Array ArrayBuffer BigInt BigInt64Array BigUint64Array Boolean DataView Date Error EvalError
  Float32Array Float64Array Function Infinity Int16Array Int32Array Int8Array Intl JSON Map Math NaN Number Object
  Promise Proxy RangeError ReferenceError Reflect RegExp Set String Symbol SyntaxError TextEncoder TypeError URIError
  Uint16Array Uint32Array Uint8Array Uint8ClampedArray WeakMap WeakRef WeakSet atob btoa console decodeURI
  decodeURIComponent encodeURI encodeURIComponent escape eval globalThis isFinite isNaN parseFloat parseInt undefined
  unescape`.split(/\s+/),
);

/** What Node's language has and the phone's lacks. */
const MISSING: [owner: object, names: string[]][] = [
  [Array.prototype, ['toSorted']],
  [Intl, ['PluralRules', 'Segmenter', 'ListFormat', 'RelativeTimeFormat', 'DisplayNames', 'Locale', 'DurationFormat']],
  [ArrayBuffer.prototype, ['resize', 'transfer', 'transferToFixedLength']],
  [RegExp.prototype, ['unicodeSets']],
];

/** Leaves of this thread's globals those that the phone's engine has. What is loaded already keeps what it holds. */
export function becomePhoneEngine(): void {
  for (const name of Object.getOwnPropertyNames(globalThis)) {
    if (!IN_THE_ENGINE.has(name)) delete (globalThis as Record<string, unknown>)[name];
  }
  for (const [owner, names] of MISSING) for (const name of names) Reflect.deleteProperty(owner, name);
  Object.defineProperty(globalThis, 'HermesInternal', {
    value: {
      getRuntimeProperties: () => ({ 'OSS Release Version': '1.0.0', Build: 'Release', 'Bytecode Version': 98 }),
      hasPromise: () => true,
      getFunctionLocation: () => ({ fileName: '', lineNumber: 0, columnNumber: 0 }),
      enablePromiseRejectionTracker: () => {},
    },
  });
}
