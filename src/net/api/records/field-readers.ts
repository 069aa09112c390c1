import {
  isHex,
  isIdentifier,
  isIntegerWithin,
  isOneOf,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';

/** Readers for the members of large records: each gives the value back as what it must be, or throws what `refusal` makes. */
export function fieldReaders(refusal: () => Error) {
  function checked<Checked>(value: unknown, isSound: (value: unknown) => value is Checked): Checked {
    if (!isSound(value)) throw refusal();
    return value;
  }

  return {
    checked,
    record: (value: unknown) => checked(value, isRecord),
    key: (value: unknown) => checked(value, value => isIdentifier(value, 64)),
    id: (value: unknown) => checked(value, value => isHex(value, 32)),
    integer: (value: unknown, lowest = 0, highest?: number) =>
      checked(value, value => isIntegerWithin(value, lowest, highest)),
    text: (value: unknown, longest: number) => checked(value, value => isTextWithin(value, 0, longest)),

    oneOf<Choice>(value: unknown, choices: readonly Choice[]): Choice {
      return checked(value, value => isOneOf(value, choices));
    },

    list<Item>(value: unknown, parse: (value: unknown) => Item, longest = Number.POSITIVE_INFINITY): Item[] {
      if (!Array.isArray(value) || value.length > longest) throw refusal();
      return value.map(item => parse(item));
    },

    /** The member as a record of its own, to be spread; an empty one when it is absent. */
    optional<Name extends string, Value>(
      from: UnknownRecord,
      name: Name,
      parse: (value: unknown) => Value,
    ): { [member in Name]?: Value } {
      return from[name] === undefined ? {} : ({ [name]: parse(from[name]) } as { [member in Name]: Value });
    },
  };
}

/** Whether a text holds control characters other than those of text in lines: tab, line feed and carriage return. */
export function hasControlCharacters(text: string): boolean {
  return /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/.test(text);
}
