/**
 * Validates the structure of what the page sends before a handler gets it. The handler itself
 * checks the meaning, for example whether a path lies inside the board.
 */
import type { RequestChannel } from "../../common/bridge.js";
import { THEME_PREFERENCES } from "../../common/lib/theme.js";
import type { ChannelRequest, Channels } from "../platform/desktop.js";

/**
 * A failure is an ordinary value, so combined validators can pass it upwards. It becomes an
 * exception in validatedHandle.
 */
type Validated<T> = { ok: true; value: T } | { ok: false; message: string };

/** Validates a value. `location` says where it is, for example `payload.repoPaths[2]`. */
type Validator<T> = (value: unknown, location: string) => Validated<T>;

/**
 * Recovers the checked type from a validator, so that payload types are derived from the schemas
 * and can't drift from them.
 */
type ValueOf<V> = V extends Validator<infer T> ? T : never;

/**
 * Starts with an empty location, so messages name members without the "payload." prefix that
 * registered handlers use.
 */
export function validate<T>(schema: Validator<T>, payload: unknown): Validated<T> {
  return schema(payload, "");
}

/**
 * Registers a handler that runs only if the first argument matches the schema. Further arguments
 * are dropped.
 */
export function validatedHandle<T>(
  registry: Pick<Channels, "handle">,
  channel: string,
  schema: Validator<T>,
  handler: (request: ChannelRequest, payload: T) => unknown,
): void {
  registry.handle(channel, (request, payload) => {
    const result = schema(payload, "payload");
    // Throwing here keeps the handler from running, and the message names both the channel and the
    // member at fault.
    if (!result.ok) throw new Error(`[ipc-validation] ${channel}: ${result.message}`);
    // The handler gets the validated value, which for objects and arrays is a new copy and not
    // what the page sent.
    return handler(request, result.value);
  });
}

// Single values

export function vString(limits: { min?: number; max?: number } = {}): Validator<string> {
  // Without limits an empty string passes. Both limits are inclusive and count UTF-16 units, as
  // the length of a string does.
  return (value, location) => {
    if (typeof value !== "string") return fail(location, `expected string, got ${kindOf(value)}`);
    if (limits.min !== undefined && value.length < limits.min) {
      return fail(location, `string shorter than ${limits.min}`);
    }
    return withinLength(value, limits.max, location);
  };
}

export function vNonEmptyString(limits: { max?: number } = {}): Validator<string> {
  return (value, location) => {
    if (typeof value !== "string") return fail(location, `expected string, got ${kindOf(value)}`);
    // Trimming is for this test alone: " /b " is returned as it came, and its spaces count towards
    // the length limit.
    if (value.trim() === "") return fail(location, "must not be empty");
    return withinLength(value, limits.max, location);
  };
}

function vBoolean(): Validator<boolean> {
  return (value, location) =>
    typeof value === "boolean"
      ? succeed(value)
      : fail(location, `expected boolean, got ${kindOf(value)}`);
}

export function vNumber(
  limits: { int?: boolean; min?: number; max?: number } = {},
): Validator<number> {
  return (value, location) => {
    // NaN and the infinities are of type number but are refused, since comparisons with NaN are
    // false and would slip past both limits below.
    if (typeof value !== "number" || !Number.isFinite(value)) {
      return fail(location, `expected finite number, got ${kindOf(value)}`);
    }
    if (limits.int && !Number.isInteger(value)) return fail(location, "expected integer");
    // Limits are inclusive: with min 0 and max 9, both 0 and 9 pass while -1 and 10 fail.
    if (limits.min !== undefined && value < limits.min) {
      return fail(location, `number below ${limits.min}`);
    }
    if (limits.max !== undefined && value > limits.max) {
      return fail(location, `number above ${limits.max}`);
    }
    return succeed(value);
  };
}

/**
 * The const type parameter keeps the exact literal as the type, so the result is "a" and not
 * string, for example.
 */
export function vLiteral<const T extends string | number | boolean | null>(
  literal: T,
): Validator<T> {
  return (value, location) =>
    value === literal ? succeed(literal) : fail(location, `expected ${JSON.stringify(literal)}`);
}

function vEnum<const T extends string>(words: readonly T[]): Validator<T> {
  return (value, location) => {
    // Returning the word found in the list gives it the narrow type without a cast. Comparison is
    // exact, so "Dark" doesn't match "dark".
    const word = words.find((candidate) => candidate === value);
    return word === undefined
      ? fail(location, `expected one of ${words.map((each) => JSON.stringify(each)).join(", ")}`)
      : succeed(word);
  };
}

export function vUnknown(): Validator<unknown> {
  return (value) => succeed(value);
}

// Combinations

function vOptional<T>(inner: Validator<T>): Validator<T | undefined> {
  // Just undefined is let through. Null goes to the inner validator, so a member that may be
  // either needs vOptional around vNullable.
  return (value, location) => (value === undefined ? succeed(undefined) : inner(value, location));
}

function vNullable<T>(inner: Validator<T>): Validator<T | null> {
  return (value, location) => (value === null ? succeed(null) : inner(value, location));
}

function vArray<T>(item: Validator<T>, limits: { max?: number } = {}): Validator<T[]> {
  return (value, location) => {
    if (!Array.isArray(value)) return fail(location, `expected array, got ${kindOf(value)}`);
    // Checked before the elements, so that a huge list takes no time.
    if (limits.max !== undefined && value.length > limits.max) {
      return fail(location, `array longer than ${limits.max}`);
    }
    // Elements are collected in a new array, so changes an inner validator makes to a value are
    // kept and the input isn't modified.
    const items: T[] = [];
    // The iterator also visits the holes of a sparse array, as undefined, so they are validated
    // like other elements.
    for (const [index, element] of value.entries()) {
      const result = item(element, `${location}[${index}]`);
      // The first bad element ends the check. Its message already has the full location, such as
      // payload.repoPaths[2], and is passed on unchanged.
      if (!result.ok) return result;
      items.push(result.value);
    }
    return succeed(items);
  };
}

type Shape = Record<string, Validator<unknown>>;
/**
 * Collects the names of members whose type admits undefined. The others map to never, which
 * vanishes from the union. A vUnknown member counts as optional too, because unknown includes
 * undefined.
 */
type OptionalKey<S extends Shape> = {
  [K in keyof S]: undefined extends ValueOf<S[K]> ? K : never;
}[keyof S];
/**
 * Joins the required members with the optional ones, which get a question mark so that callers may
 * leave them out.
 */
type ObjectOf<S extends Shape> = { [K in Exclude<keyof S, OptionalKey<S>>]: ValueOf<S[K]> } & {
  [K in OptionalKey<S>]?: ValueOf<S[K]>;
};

/** Validates the listed members. Others are passed on unchecked, unless `allowUnknown` is false. */
export function vObject<S extends Shape>(
  shape: S,
  options: { allowUnknown?: boolean } = {},
): Validator<ObjectOf<S>> {
  const allowUnknown = options.allowUnknown ?? true;
  return (value, location) => {
    // Null and arrays have the type "object" in JavaScript, so they must be excluded by name.
    if (typeof value !== "object" || value === null || Array.isArray(value)) {
      return fail(location, `expected object, got ${kindOf(value)}`);
    }
    // Copies the payload's own members. Inherited names such as "constructor" therefore don't look
    // like something the page sent, and the input stays untouched.
    const fields = new Map<string, unknown>(Object.entries(value));
    if (!allowUnknown) {
      for (const key of fields.keys()) {
        // Asking for own members of the shape keeps a key such as "toString" from passing as
        // declared through the object prototype.
        if (!Object.hasOwn(shape, key)) return fail(location, `unexpected key "${key}"`);
      }
    }
    // Goes through the shape and not the payload, so a missing member is validated as undefined
    // and fails unless it is optional. The order of the shape decides which of several faults is
    // reported.
    for (const [key, validator] of Object.entries(shape)) {
      const result = validator(fields.get(key), location === "" ? key : `${location}.${key}`);
      if (!result.ok) return result;
      // Without this condition an absent optional member would appear in the result as a key with
      // the value undefined.
      if (fields.has(key)) fields.set(key, result.value);
    }
    // The loop above has checked every member against this type.
    return succeed(Object.fromEntries(fields) as ObjectOf<S>);
  };
}

function succeed<T>(value: T): Validated<T> {
  return { ok: true, value };
}

/**
 * Puts the location before the reason: "payload.force" and "expected boolean, got string" are
 * joined with a colon. At the top of validate the location is empty and the reason stands alone.
 */
function fail(location: string, reason: string): { ok: false; message: string } {
  return { ok: false, message: location === "" ? reason : `${location}: ${reason}` };
}

/**
 * The limit itself is allowed: with 4096, a string of 4096 units passes and one of 4097 fails.
 */
function withinLength(value: string, max: number | undefined, location: string): Validated<string> {
  return max !== undefined && value.length > max
    ? fail(location, `string longer than ${max}`)
    : succeed(value);
}

/**
 * Names null and arrays separately, because typeof would call both "object" and give messages like
 * "expected object, got object".
 */
function kindOf(value: unknown): string {
  if (value === null) return "null";
  return Array.isArray(value) ? "array" : typeof value;
}

// The channels whose arguments are validated here. On all others, the handlers do it.

const repositoryPath = vObject({ path: vNonEmptyString({ max: 4096 }) });

/**
 * Undeclared members still reach the handlers, which must check them: taskId in board:launchAgent
 * and approvedForeignKills in resource:reclaim are read that way. The satisfies clause rejects
 * names that aren't request channels but keeps the exact type of each schema, from which
 * CheckedPayloads is derived.
 */
const schemas = {
  "run:start": vObject({
    boardFolderPath: vNonEmptyString(),
    taskId: vNonEmptyString(),
    agent: vNonEmptyString(),
    mode: vNonEmptyString(),
    packetPath: vNonEmptyString(),
    handoffPath: vNonEmptyString(),
    // This determines the folder in which the agent runs.
    workspace: vOptional(vNullable(vNonEmptyString())),
  }),
  "board:dispatchPacket": vObject({
    boardFolderPath: vNonEmptyString(),
    agent: vNonEmptyString(),
  }),
  "board:launchAgent": vObject({
    boardFolderPath: vNonEmptyString(),
    agentId: vNonEmptyString(),
  }),
  "resource:reclaim": vObject({
    boardFolderPath: vNonEmptyString(),
    repoPaths: vOptional(vArray(vNonEmptyString({ max: 4096 }), { max: 8 })),
  }),
  // Contains neither board nor repository, because the main process supplies both.
  "agents:provision": vObject({
    targets: vOptional(vArray(vNonEmptyString({ max: 32 }), { max: 8 })),
    force: vOptional(vBoolean()),
  }),
  "board:repositoryExists": repositoryPath,
  "board:inspectRepository": repositoryPath,
  "board:boardInRepository": vObject({
    path: vNonEmptyString({ max: 4096 }),
    boardFolderPath: vNonEmptyString(),
  }),
  "board:makeRepository": repositoryPath,
  "values:save": vObject({ key: vNonEmptyString({ max: 200 }), text: vNullable(vString()) }),
  "ui:setTheme": vObject({ theme: vEnum(THEME_PREFERENCES) }),
  "window:setTitle": vObject({ title: vString({ max: 200 }) }),
  "window:requestAttention": vObject({ reason: vEnum(["return"]) }),
} satisfies { [C in RequestChannel]?: Validator<unknown> };

/** The type of the validated argument, by channel. */
export type CheckedPayloads = { [C in keyof typeof schemas]: ValueOf<(typeof schemas)[C]> };

/**
 * The annotation ties each channel's validator to the payload type of the same channel, so generic
 * code that looks one up by channel keeps the two matched.
 */
export const PAYLOAD_SCHEMAS: { [C in keyof CheckedPayloads]: Validator<CheckedPayloads[C]> } =
  schemas;
