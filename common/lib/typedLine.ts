import type { JsonObject } from "./json.js";

/**
 * A line of a log as it was read. Other programs and later versions write there too, so its type
 * can be anything. Readers skip types that they don't know.
 */
export type TypedLine<Type extends string> = Readonly<JsonObject> & {
  readonly type?: Type | UnknownType;
};

/**
 * Stands for any other type. With `string` in its place, a comparison with a misspelt type would
 * compile.
 */
interface UnknownType {
  readonly isKnownType: never;
}
