import type { JsonObject } from "./json.js";

/**
 * One line read from a log. Other programs and later versions write to the same log, so the type
 * can be anything. Readers skip unknown types.
 */
export type TypedLine<Type extends string> = Readonly<JsonObject> & {
  readonly type?: Type | UnknownType;
};

/**
 * Stands for all other types. If this were `string`, a comparison with a misspelt type would
 * compile.
 */
interface UnknownType {
  readonly isKnownType: never;
}
