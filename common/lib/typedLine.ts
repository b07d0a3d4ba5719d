import type { JsonObject } from "./json.js";

/**
 * A line of a log as it was read. Other programs and later versions write there too, so its type
 * can be anything: readers skip what they don't know.
 */
export type TypedLine<Type extends string> = Readonly<JsonObject> & {
  readonly type?: Type | UnknownType;
};

/**
 * Stands for any other value. It isn't `string`, or comparing a line's type with a misspelt text
 * would compile.
 */
interface UnknownType {
  readonly isKnownType: never;
}
