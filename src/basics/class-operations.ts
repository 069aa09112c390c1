/** The operations of several areas as one type: what the interface of a class that `addOperations` fills extends. */
export type Joined<Areas extends readonly object[], Sum = object> = Areas extends readonly [
  infer First extends object,
  ...infer Rest extends readonly object[],
]
  ? // In this form the compiler takes any number of areas; the sum outside would end it after 49.
    Joined<Rest, Sum & First>
  : Sum;

/**
 * Gives a class the operations of its areas, each an object of methods written with `this: TheClass`. Two areas with an
 * operation of one name are refused: one of them would be lost without a word.
 */
export function addOperations({ prototype }: { prototype: object }, areas: readonly object[]): void {
  // Behind the class's own methods, since an engine takes a hundred times as long to add one to those.
  const operations: object = Object.create(Object.getPrototypeOf(prototype));
  for (const area of areas) {
    for (const name of Object.keys(area)) {
      if (Object.hasOwn(prototype, name) || Object.hasOwn(operations, name)) {
        throw new Error(`Two operations are called ${name}.`);
      }
    }
    Object.assign(operations, area);
  }
  Object.setPrototypeOf(prototype, operations);
}
