/*
 * Sends values through the codec and back, and checks that undefined, special numbers, odd strings
 * and field order survive, and that a forged message is refused.
 */
import { expect, test } from "vitest";
import { createMessageCodec } from "./messageCodec.js";

const codec = createMessageCodec();
const passOn = (value: unknown) => codec.decode(codec.encode(value));

test.each([
  [undefined],
  [null],
  [[undefined, null, [undefined, 1], undefined]],
  [{ list: [{ deep: [null, undefined] }], odd: Number.NaN, far: -Infinity }],
  ["\ud800 half a pair, \u0000 and 💡"],
])("%j arrives as it was sent", (value) => {
  expect(passOn(value)).toStrictEqual(value);
});

test("field order and a field called __proto__ survive", () => {
  const sent = JSON.parse('{"z":1,"__proto__":{"odd":[0]},"a":2}');
  sent.z = Number.NaN;
  // Written in an object literal, it would set the prototype.
  Object.getOwnPropertyDescriptor(sent, "__proto__")?.value.odd.push(undefined);

  const received = passOn(sent);
  expect(Object.keys(received as object)).toEqual(["z", "__proto__", "a"]);
  expect(Object.getOwnPropertyDescriptor(received, "__proto__")?.value).toEqual({
    odd: [0, undefined],
  });
  expect({}).not.toHaveProperty("odd");
});

test("a forged text reaches nothing outside its own message", () => {
  // The place starts at the message's first entry, the object with the list. That object has no
  // __proto__ field of its own, so decoding throws before the step to isTrusted could write 1 into
  // the prototype shared by all objects.
  const forged = '[{"list":[]},[[["__proto__","isTrusted"],"1"]]]';
  expect(() => codec.decode(forged)).toThrow("a place that it doesn't have");
  expect({}).not.toHaveProperty("isTrusted");
});
