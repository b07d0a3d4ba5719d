/*
 * Checks the schemas by the exact message they give, first for the real channels and then for
 * options those channels don't use, such as refusing unknown keys and limiting numbers. Expected
 * messages include the location, so the tests also fix how nested members and list elements are
 * named.
 */
import { describe, expect, test } from "vitest";
import { PAYLOAD_SCHEMAS, validate, vNumber, vObject, vString } from "./ipcValidation.js";

/**
 * Holds the required members alone, so each row can add or spoil one of them.
 */
const run = {
  boardFolderPath: "/b",
  taskId: "TASK-0001",
  agent: "codex",
  mode: "execute",
  packetPath: "/b/queue/a.md",
  handoffPath: "/b/handoffs/a.md",
};

describe("payloads of the checked channels", () => {
  // An empty message means that the payload is accepted. The list of nine numbers breaks two
  // rules, and the length is reported because it is checked before the elements.
  test.each<[keyof typeof PAYLOAD_SCHEMAS, unknown, string]>([
    ["run:start", run, ""],
    ["run:start", { ...run, workspace: null, extra: 1 }, ""],
    ["run:start", { ...run, workspace: " " }, "payload.workspace: must not be empty"],
    [
      "run:start",
      { ...run, boardFolderPath: undefined },
      "payload.boardFolderPath: expected string, got undefined",
    ],
    ["run:start", null, "payload: expected object, got null"],
    ["run:start", [run], "payload: expected object, got array"],
    [
      "resource:reclaim",
      { boardFolderPath: "/b", repoPaths: Array(9).fill(7) },
      "payload.repoPaths: array longer than 8",
    ],
    [
      "resource:reclaim",
      { boardFolderPath: "/b", repoPaths: ["/a", "/b", "x".repeat(4097)] },
      "payload.repoPaths[2]: string longer than 4096",
    ],
    ["agents:provision", {}, ""],
    ["agents:provision", { force: "yes" }, "payload.force: expected boolean, got string"],
    ["ui:setTheme", { theme: "system" }, ""],
    ["ui:setTheme", { theme: "Dark" }, 'payload.theme: expected one of "system", "light", "dark"'],
    ["window:setTitle", { title: "" }, ""],
    ["window:setTitle", { title: "x".repeat(201) }, "payload.title: string longer than 200"],
    ["window:requestAttention", { reason: "review" }, 'payload.reason: expected one of "return"'],
  ])("%s %j: %s", (channel, payload, message) => {
    const result = PAYLOAD_SCHEMAS[channel](payload, "payload");
    expect(result.ok ? "" : result.message).toBe(message);
  });
});

test("unknown members and blanks are passed on unchanged; an absent optional member stays absent", () => {
  // The board path keeps its outer spaces, and mode, which this schema doesn't declare, passes
  // through with its nested list.
  const payload = { boardFolderPath: " /b ", mode: { deep: [1] } };
  expect(validate(PAYLOAD_SCHEMAS["resource:reclaim"], payload)).toEqual({
    ok: true,
    value: payload,
  });
});

test("undeclared keys can be refused", () => {
  const schema = vObject({ a: vString() }, { allowUnknown: false });
  // The member "a" is wrong too, but unknown keys are looked for first. No location precedes the
  // message, because validate starts with an empty one.
  expect(validate(schema, { b: 1, a: 2 })).toEqual({ ok: false, message: 'unexpected key "b"' });
});

test("numbers", () => {
  const schema = vNumber({ int: true, min: 0, max: 9 });
  const message = (value: unknown) => {
    const result = validate(schema, value);
    return result.ok ? result.value : result.message;
  };
  // NaN has the type number, hence the odd wording "got number". The last value shows that the
  // upper limit itself is allowed.
  expect([Number.NaN, 1.5, -1, 10, 9].map(message)).toEqual([
    "expected finite number, got number",
    "expected integer",
    "number below 0",
    "number above 9",
    9,
  ]);
});
