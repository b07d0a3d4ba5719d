export interface MessageCodec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/**
 * Converts values to text and back, on both sides of the channels. JSON would turn undefined and
 * special numbers into null, so these are listed separately, with their places in the value. This
 * function also runs in the page, where it is inserted as text, so it can't use anything from
 * outside.
 */
export function createMessageCodec(): MessageCodec {
  // Saved here because the page's own scripts may change the globals later.
  const { parse, stringify } = JSON;
  const { isArray } = Array;
  const { hasOwn, keys: keysOf } = Object;

  type Place = (string | number)[];
  type Gap = [place: Place, name: string];

  function findGaps(value: unknown, place: Place, gaps: Gap[]): void {
    if (value === undefined || (typeof value === "number" && !Number.isFinite(value))) {
      gaps.push([[...place], String(value)]);
    } else if (isArray(value)) {
      for (let index = 0; index < value.length; index++) {
        findBelow(value[index], index, place, gaps);
      }
    } else if (typeof value === "object" && value !== null) {
      const record = value as Record<string, unknown>;
      // An undefined member needs no entry, because JSON leaves it out.
      for (const key of keysOf(record)) {
        if (record[key] !== undefined) findBelow(record[key], key, place, gaps);
      }
    }
  }

  function findBelow(value: unknown, key: string | number, place: Place, gaps: Gap[]): void {
    if (typeof value === "string") return;
    place.push(key);
    findGaps(value, place, gaps);
    place.pop();
  }

  /**
   * A malicious page can send a forged place. It must not lead to anything outside the message,
   * such as the prototype that all objects share.
   */
  function ownValue(holder: Record<string | number, unknown>, key: string | number): unknown {
    if (!hasOwn(holder, key)) throw new TypeError("A message names a place that it doesn't have.");
    return holder[key];
  }

  return {
    encode(value) {
      const gaps: Gap[] = [];
      findGaps(value, [], gaps);
      return stringify(gaps.length > 0 ? [value, gaps] : [value]);
    },
    decode(text) {
      const message = parse(text) as [unknown, Gap[]?];
      for (const [place, name] of message[1] ?? []) {
        let holder = message as unknown as Record<string | number, unknown>;
        let key: string | number = 0;
        for (const step of place) {
          holder = ownValue(holder, key) as Record<string | number, unknown>;
          key = step;
        }
        ownValue(holder, key);
        holder[key] = name === "undefined" ? undefined : Number(name);
      }
      return message[0];
    },
  };
}
